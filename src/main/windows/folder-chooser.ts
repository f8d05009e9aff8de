import type { AppWindow, Platform } from "#platform/types.ts";

/** Why a folder is asked for. Without a purpose it becomes a project. */
export type FolderPurpose = "skill" | { template: string };

/** Asks the person for a folder in a dialog over the window that wants it. Null when the person cancels. */
export function chooseFolder(
  platform: Pick<Platform, "chooseFolder">,
  window: AppWindow,
  purpose?: FolderPurpose,
): Promise<string | null> {
  const parent = window.state().destroyed ? {} : { window };
  return platform.chooseFolder({ ...parent, ...dialogFor(purpose) });
}

function dialogFor(purpose: FolderPurpose | undefined) {
  if (!purpose) return { title: "Open a folder in Tarnwick", create: true };
  if (purpose === "skill") {
    return {
      title: "Import a skill folder (the folder with its SKILL.md)",
      message: "Choose the folder with its SKILL.md, or a zip archive of it.",
      button: "Import",
      create: false,
      archive: true,
    };
  }
  const { template } = purpose;
  return {
    title: `Choose where to put ${template}`,
    message: `Tarnwick creates a folder for ${template} here and clones the template into it.`,
    button: "Create here",
    create: true,
  };
}
