import { z } from "zod";

/** What Tarn may do by itself when something happens on GitHub. */
export const githubCapabilitiesSchema = z.object({
  autoFixFailingCi: z.boolean(),
  addressReviewComments: z.boolean(),
  prCommentCommands: z.boolean(),
  securityAlertFix: z.boolean(),
});
export type GithubCapabilities = z.infer<typeof githubCapabilitiesSchema>;
export type GithubCapabilityId = keyof GithubCapabilities;

export type GithubCapability = {
  id: GithubCapabilityId;
  label: string;
  description: string;
  /** The webhook events that call for it. */
  events: readonly string[];
  /** The permissions that it needs, as GitHub shows them. */
  permissions: readonly string[];
  defaultOn: boolean;
};

export const GITHUB_CAPABILITIES: readonly GithubCapability[] = [
  {
    id: "autoFixFailingCi",
    label: "Auto-fix failing CI",
    description:
      "When CI fails on a PR Tarn opened, read the failing checks and push a fix to the branch in that PR’s thread.",
    events: ["check_suite", "check_run", "workflow_run"],
    permissions: ["Checks: Read", "Contents: Write"],
    defaultOn: true,
  },
  {
    id: "addressReviewComments",
    label: "Address review comments",
    description:
      "When a reviewer leaves a comment or requests changes on a PR Tarn opened, assess it and address it in that PR’s thread.",
    events: ["pull_request_review", "pull_request_review_comment"],
    permissions: ["Pull requests: Write", "Contents: Write"],
    defaultOn: true,
  },
  {
    id: "prCommentCommands",
    label: "PR comment commands",
    description:
      "Let teammates run Tarn from a PR comment: mention it with a command, such as to rebase, add tests or address the review. It works on the PR’s branch and replies on the PR.",
    events: ["issue_comment"],
    permissions: ["Issues: Read", "Pull requests: Write", "Contents: Write"],
    defaultOn: false,
  },
  {
    id: "securityAlertFix",
    label: "Fix security alerts",
    description:
      "When a high/critical Dependabot or code-scanning alert is raised, open a thread that fixes it on a new branch and opens a PR.",
    events: ["dependabot_alert", "code_scanning_alert"],
    permissions: ["Dependabot alerts: Read", "Code scanning alerts: Read", "Contents: Write", "Pull requests: Write"],
    defaultOn: false,
  },
];

export const CAPABILITY_IDS: ReadonlySet<string> = new Set(GITHUB_CAPABILITIES.map(({ id }) => id));

export function defaultGithubCapabilities(): GithubCapabilities {
  return Object.fromEntries(GITHUB_CAPABILITIES.map(({ id, defaultOn }) => [id, defaultOn])) as GithubCapabilities;
}

/** The person's own choices in a stored value. Whatever else it holds is left out. */
export function storedGithubCapabilityChoices(raw: unknown): Partial<GithubCapabilities> {
  if (typeof raw !== "object" || raw === null || Array.isArray(raw)) return {};
  return Object.fromEntries(
    Object.entries(raw).filter(([id, choice]) => CAPABILITY_IDS.has(id) && typeof choice === "boolean"),
  );
}

/** What is on and what is off, with the stored choices over the defaults. */
export function normalizeGithubCapabilities(raw: unknown): GithubCapabilities {
  return { ...defaultGithubCapabilities(), ...storedGithubCapabilityChoices(raw) };
}
