import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Log } from "#lib/log.ts";
import type { BridgeAsset } from "#sandbox/previews/bridge-tag.ts";

/** The scripts for previewed pages out of a folder of the build; null where they cannot be read. */
export function loadPreviewBridge(folder: string, parentOrigin: string, log: Log): BridgeAsset | null {
  const read = (name: string) => readFileSync(join(folder, name), "utf8");
  try {
    return { script: read("main.js"), snapdom: read("snapdom.js"), parentOrigin };
  } catch (error) {
    log("The script for previewed pages could not be read; previews run without it.", error);
    return null;
  }
}
