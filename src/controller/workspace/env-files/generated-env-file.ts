import { closeSync, openSync, readSync } from "node:fs";
import { basename } from "node:path";
import { GENERATED_MARK, SECRET_NAMES_HEADER } from "#sandbox/adapters/docker/runner-files/dotenv-files.ts";
import { isEnvFile } from "#shared/workspace/global-gitignore.ts";
import { isClosed, isMissing, lookAt, READ_ORDINARY } from "../../base/paths.ts";

/** Somebody may have put variables of their own above the secrets. */
const HEAD_BYTES = 16 * 1_024;
const MARKS = [GENERATED_MARK, SECRET_NAMES_HEADER];

/** Whether the sandbox wrote the file, with secrets in it. It does so again wherever the thread's apps start. */
export function isGeneratedEnvFile(path: string): boolean {
  if (!isEnvFile(basename(path))) return false;
  return headOf(path)
    .split("\n")
    .some((line) => MARKS.some((mark) => line.startsWith(mark)));
}

/** Empty for what is no file that can be read: nobody else gets its content either. */
function headOf(path: string): string {
  if (!lookAt(path)?.isFile()) return "";
  let file: number;
  try {
    file = openSync(path, READ_ORDINARY);
  } catch (error) {
    if (isClosed(error) || isMissing(error)) return "";
    throw error;
  }
  try {
    const head = Buffer.alloc(HEAD_BYTES);
    return head.toString("utf8", 0, readSync(file, head));
  } finally {
    closeSync(file);
  }
}
