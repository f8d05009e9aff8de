/** A setting under its full name, as git lists it. Without a value it stands for "true". */
export type GitSetting = { name: string; value: string | null };

/**
 * What git is told of a folder's own settings: how its data is laid out and what it follows. Anybody may have written
 * them, so none is among them that names a program or another file to read.
 */
const TAKEN_FROM_FOLDER = [
  /^core\.(?:repositoryformatversion|filemode|symlinks|ignorecase|precomposeunicode|trustctime|checkstat)$/,
  /^core\.(?:autocrlf|eol|sparsecheckout|sparsecheckoutcone|sharedrepository|logallrefupdates)$/,
  // An extension that git doesn't know makes it refuse. The settings of a single checkout are read with the others.
  /^extensions\.(?!worktreeconfig$)/,
  /^remote\..+\.(?:url|pushurl|fetch|promisor|partialclonefilter)$/s,
  /^branch\..+\.(?:remote|merge)$/s,
  /^credential\.(?:.+\.)?(?:username|usehttppath)$/s,
  /^(?:commit\.gpgsign|gpg\.format|user\.signingkey)$/,
];

/** What an inspection is told of the person's own settings: how files are compared, and which are ignored. */
const TAKEN_FROM_PERSON = [/^core\.(?:autocrlf|eol|excludesfile|attributesfile|trustctime|checkstat)$/];

export function fromFolder(settings: readonly GitSetting[]): GitSetting[] {
  const taken = settings.filter(({ name }) => TAKEN_FROM_FOLDER.some((pattern) => pattern.test(name)));
  return [...taken, ...taken.flatMap(keptOffline)];
}

/**
 * A remote can be another repository on this machine, whose own settings count when git fetches from there. To complete
 * a partial clone, it would start the programs that those name.
 */
function keptOffline({ name, value }: GitSetting): GitSetting[] {
  const [, remote] = /^(remote\..+)\.url$/s.exec(name) ?? [];
  const isOnThisMachine = remote && value && (/^file:/i.test(value) || !/^[^/]+:/.test(value));
  return isOnThisMachine ? [{ name: `${remote}.uploadpack`, value: "GIT_ALLOW_PROTOCOL= git-upload-pack" }] : [];
}

export function fromPerson(settings: readonly GitSetting[]): GitSetting[] {
  return settings.filter(({ name }) => TAKEN_FROM_PERSON.some((pattern) => pattern.test(name)));
}

/** Reads what git lists with `-z`. */
export function parseSettings(listing: string): GitSetting[] {
  return listing
    .split("\0")
    .slice(0, -1)
    .map((record) => {
      const end = record.indexOf("\n");
      return end === -1 ? { name: record, value: null } : { name: record.slice(0, end), value: record.slice(end + 1) };
    });
}

/** Whether a setting stands at true. The last of its values counts. */
export function isOn(settings: readonly GitSetting[], name: string): boolean {
  const setting = settings.findLast((setting) => setting.name === name);
  return setting !== undefined && /^(?:true|yes|on|1)$/i.test(setting.value ?? "true");
}

/** Writes a settings file. */
export function settingsFile(settings: readonly GitSetting[]): string {
  return settings
    .map(({ name, value }) => {
      const [, section, subsection, key] = /^([^.]+)(?:\.(.+))?\.([^.]+)$/s.exec(name)!;
      const title = subsection === undefined ? section : `${section} "${subsection.replace(/["\\]/g, "\\$&")}"`;
      return `[${title}]\n\t${key}${value === null ? "" : ` = ${quoted(value)}`}\n`;
    })
    .join("");
}

function quoted(value: string): string {
  return `"${value.replace(/["\\]/g, "\\$&").replaceAll("\n", "\\n")}"`;
}
