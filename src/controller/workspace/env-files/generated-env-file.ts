import { closeSync, openSync, readSync } from "node:fs";
import { basename } from "node:path";
import { GENERATED_MARK, SECRET_NAMES_HEADER } from "#sandbox/adapters/docker/runner-files/dotenv-files.ts";
import { isEnvFile } from "#shared/workspace/global-gitignore.ts";
import { isClosed, isMissing, lookAt, READ_ORDINARY } from "../../base/paths.ts";

const HEAD_BYTES = 512;

/** Whether the sandbox wrote the file, with secrets in it. It does so again wherever the thread's apps start. */
export function isGeneratedEnvFile(path: string): boolean {
  if (!isEnvFile(basename(path))) return false;
  const head = headOf(path);
  return head.startsWith(GENERATED_MARK) || head.split("\n", 3).some((line) => line.startsWith(SECRET_NAMES_HEADER));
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
