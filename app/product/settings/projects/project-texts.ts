import type { ProjectAppsYaml, ProjectDetails } from "#ipc/projects.ts";
import { counted } from "../../shell/base/figure-texts.ts";

type Removal = { checking: boolean; mustStay: boolean } & Pick<ProjectDetails, "liveRunCount" | "threadCount">;

/** What the removal of a project means, or why it has to wait. */
export function removalText({ checking, mustStay, liveRunCount, threadCount }: Removal): string {
  if (checking) return "Checking for runs in progress…";
  if (mustStay) return "This is the default project. Make another project the default first, then remove it.";
  if (liveRunCount > 0) {
    const [runs, them] = liveRunCount === 1 ? ["A run is", "it"] : [`${liveRunCount} runs are`, "them"];
    return `${runs} in progress in this folder’s threads. Stop ${them}, then remove the folder.`;
  }
  return [
    "Tarnwick stops reading this folder and hides it from New thread. The folder and its files on this Mac are not touched.",
    threadCount > 0 &&
      `Its ${counted(threadCount, "thread")} keep their history but can’t run again until you open the folder again. What their databases and other services stored is deleted.`,
    "Open the folder again at any time to bring it back.",
  ]
    .filter(Boolean)
    .join(" ");
}

/** What to do about a folder that the project has lost, or null. */
export function lostFolderText(
  { folder, displayPath }: Pick<ProjectDetails, "displayPath" | "folder">,
  mustStay: boolean,
): string | null {
  if (folder.state === "available") return null;
  if (folder.state === "restored")
    return `This project came back from a backup. Say whether ${displayPath} is still its folder, or where that is now. Until then its threads can’t run.`;
  const whileDefault = mustStay ? " Make another project the default to remove it." : "";
  return `${folder.message} Locate it to reconnect this project and its threads.${whileDefault}`;
}

export const folderStates = {
  missing: "Folder missing",
  replaced: "Folder replaced",
  restored: "Say where it is",
  unreadable: "Folder unreadable",
};

/** What kind of folder it is, in a word or two. */
export function kindText({ kind, remoteHost }: Pick<ProjectDetails, "kind" | "remoteHost">): string {
  if (kind === "folder") return "Plain folder";
  return kind === "git-remote" && remoteHost ? `Git, ${remoteHost}` : "Git";
}

/**
 * What the project's environment gives its threads, or what is wrong with it; null without one. `overruled` tells of a
 * file in the folder that does not count.
 */
export function appsText(apps: ProjectAppsYaml): { text: string; isWrong: boolean; overruled: string | null } | null {
  if (apps.state === "none") return null;
  const overruled = apps.overruled
    ? `${apps.overruled} in the folder says something else and does not count, because a thread’s environment was made the default.`
    : null;
  if (apps.state !== "found") return { text: apps.message, isWrong: true, overruled };
  const names = [...apps.apps.map(({ name }) => name), ...apps.services];
  const list = new Intl.ListFormat("en-GB").format(names) || "their tools";
  return {
    text: overruled ? `Threads get ${list}.` : `Threads get ${list}, as ${apps.path} says.`,
    isWrong: false,
    overruled,
  };
}
