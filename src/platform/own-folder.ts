import { lstatSync, mkdirSync } from "node:fs";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";

/** A folder that no other user of this machine can put a socket into. */
export function ownFolder(): string {
  const { uid } = userInfo();
  const folder = join(tmpdir(), `tarnwick-${uid}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (!found.isDirectory() || (process.getuid && found.uid !== uid)) {
    throw new Error(`${folder} belongs to somebody else.`);
  }
  return folder;
}
