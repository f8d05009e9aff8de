export type Identity = { name: string; email: string };

/** Whom a thread's commits name as their author, and who said so. */
export type CommitIdentity = Identity & { source: "settings" | "profile" | "fallback" };

/** The application's own. Nobody can have an address under that name. */
export const BOT_IDENTITY: Identity = { name: "TarnWick", email: "commits@tarnwick.invalid" };

type Optional = string | null | undefined;

/** The identity that the person configured, else that of their profile, else the application's own. */
export function resolveCommitIdentityFromUser(user: {
  git_commit_name?: Optional;
  git_commit_email?: Optional;
  name?: Optional;
  email?: Optional;
}): CommitIdentity {
  const configured = normalizeCommitIdentity({ name: user.git_commit_name, email: user.git_commit_email });
  if (configured) return { ...configured, source: "settings" };
  const profile = normalizeCommitIdentity(user);
  return profile ? { ...profile, source: "profile" } : { ...BOT_IDENTITY, source: "fallback" };
}

/** The identity as git takes it; null unless both parts say something. */
export function normalizeCommitIdentity(identity: { name?: Optional; email?: Optional }): Identity | null {
  const name = onOneLine(identity.name);
  const email = onOneLine(identity.email);
  return name && email ? { name, email } : null;
}

/** The variables under which git makes a commit in this name. */
export function commitIdentityEnv({ name, email }: Identity): Record<string, string> {
  return { GIT_AUTHOR_NAME: name, GIT_AUTHOR_EMAIL: email, GIT_COMMITTER_NAME: name, GIT_COMMITTER_EMAIL: email };
}

const onOneLine = (text: Optional) => (text ?? "").replace(/[\r\n]+/g, " ").trim();
