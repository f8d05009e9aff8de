import type { ControllerApi } from "../controller-api/controller-api.ts";
import type { FolderSelections } from "../side-windows/folder-selections.ts";

type OpenedFoldersOptions = {
  controller: Pick<ControllerApi, "inspectFolder" | "projects.list">;
  selections: Pick<FolderSelections, "remember">;
  openWindow(route: string): void;
};

/** Takes the folders that the person opens outside of the windows, also before there is anybody to show them. */
export class OpenedFolders {
  #options: OpenedFoldersOptions | null = null;
  #held: string | null = null;

  open(path: string): void {
    if (this.#options) void show(path, this.#options);
    else this.#held = path;
  }

  start(options: OpenedFoldersOptions): void {
    this.#options = options;
    if (this.#held !== null) this.open(this.#held);
    this.#held = null;
  }
}

/** A project begins a thread. Any other folder can become one, after the person saw what copies will take of it. */
async function show(path: string, { controller, selections, openWindow }: OpenedFoldersOptions): Promise<void> {
  const projectId = await shownProject(path, controller);
  openWindow(projectId ? `/new?project=${projectId}` : `/new?folder=${selections.remember(path)}`);
}

/** Null also when the folder can't be read: the window that looks at it again says why. */
async function shownProject(path: string, controller: OpenedFoldersOptions["controller"]): Promise<string | null> {
  try {
    const { projectId } = await controller.inspectFolder(path);
    const shown = projectId ? await controller["projects.list"]({}) : [];
    return shown.some(({ id }) => id === projectId) ? projectId : null;
  } catch {
    return null;
  }
}
