/*
 * Gives the platform its application name and data folder, and builds window titles from page
 * titles.
 */
import { join, resolve } from "node:path";
import type { Platform } from "#platform/types.ts";

export const PRODUCT_NAME = "Tarnwick";
const INTERNAL_NAME = "Tarnwick Local";
const DATA_FOLDER_NAME = "Tarn Local";

/** Names the application and settles where its data lives. Before anything reads a path. */
export function applyAppIdentity(platform: Pick<Platform, "paths" | "setIdentity">, env: NodeJS.ProcessEnv): void {
  // An empty variable counts as unset, and a relative path such as `here` is resolved against the
  // working directory.
  const chosen = env["TARN_LOCAL_DATA_DIR"];
  platform.setIdentity(INTERNAL_NAME, chosen ? resolve(chosen) : join(platform.paths().appData, DATA_FOLDER_NAME));
}

export function windowTitle(pageTitle: string | undefined): string {
  const title = pageTitle?.trim();
  return !title || title === PRODUCT_NAME ? PRODUCT_NAME : `${title} · ${PRODUCT_NAME}`;
}
