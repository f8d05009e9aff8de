import { execFile } from "node:child_process";
import { mkdirSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { dirname } from "node:path";
import { promisify } from "node:util";

/** A word of a shell command, whatever it holds. */
export const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

const appleScriptText = (text: string) => `"${text.replaceAll(/[\\"]/g, "\\$&")}"`;

/** Links to the launcher in one step, also where an old link or file stands. */
export function linkUnprivileged(link: string, launcher: string): void {
  mkdirSync(dirname(link), { recursive: true });
  const draft = `${link}.tarn-${process.pid}`;
  rmSync(draft, { force: true });
  symlinkSync(launcher, draft);
  try {
    renameSync(draft, link);
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/** The shell command that does the same. In a folder of that name `ln` would only put the link. */
export function adminLinkCommand(link: string, launcher: string): string {
  const at = quoted(link);
  return `mkdir -p ${quoted(dirname(link))} && { [ -L ${at} ] || [ ! -d ${at} ]; } && ln -sfn ${quoted(launcher)} ${at}`;
}

export const adminRemoveCommand = (link: string) => `rm -f ${quoted(link)}`;

/** Has macOS run a command once the person has given their password. False when it did not run, or failed. */
export function runAsAdmin(command: string, prompt: string): Promise<boolean> {
  return promisify(execFile)("/usr/bin/osascript", ["-e", adminScript(command, prompt)]).then(
    () => true,
    () => false,
  );
}

export function adminScript(command: string, prompt: string): string {
  return `do shell script ${appleScriptText(command)} with prompt ${appleScriptText(prompt)} with administrator privileges`;
}
