import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Log } from "#lib/log.ts";

/** The built scripts and styles of the artifact viewer. */
export type ViewerAssets = {
  script: string;
  style: string;
  /** Runs within the artifact, and tells the viewer what the person marks there. */
  bridge: string;
  /** Runs there too, and shows diagrams in the size of the window. */
  diagrams: string;
};

/** The controller's program lies as deep when it is built as its source does. */
export const viewerDirOf = (controllerFile: string) => join(dirname(controllerFile), "../../dist/artifact-viewer");

/** Without them artifacts are shown, and nothing more. */
export function readViewerAssets(folder: string | null, log: Log): ViewerAssets {
  const read = (name: string) => (folder === null ? "" : readFileSync(join(folder, name), "utf8"));
  try {
    return {
      script: read("viewer.js"),
      style: read("viewer.css"),
      bridge: read("bridge.js"),
      diagrams: read("diagrams.js"),
    };
  } catch (error) {
    log("The artifact viewer could not be read; artifacts are shown without it.", error);
    return readViewerAssets(null, log);
  }
}
