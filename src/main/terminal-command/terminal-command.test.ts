/*
 * Checks how the `tarn` link is planned, placed, offered and removed, from pure planning up to a
 * run of the launcher script. The planning tests feed `macWith` tables to the two plan functions
 * and touch no disk. The tests of the class get a home from `home()`, with real files and a mocked
 * message box, whose button numbers stand for the person's answers. The administrator's commands
 * run in a plain `sh` inside a temporary folder, so no password is needed.
 */
import { execFileSync, spawnSync } from "node:child_process";
import {
  chmod,
  copyFile,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  rename,
  symlink,
  writeFile,
} from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { Platform } from "#platform/types.ts";
import { withShell } from "#test/login-shell.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { type Existing, planInstall, planUninstall } from "./command-plan.ts";
import { adminLinkCommand, adminRemoveCommand, adminScript } from "./place-link.ts";
import { TerminalCommand } from "./terminal-command.ts";

const LAUNCHER = "/Applications/Tarnwick.app/Contents/Resources/cli/bin/tarn";
const linkTo = (target: string): Existing => ({ kind: "link", target, dangling: false });
const ours = linkTo(LAUNCHER);
/**
 * Keeps the ending that `isOwnLink` looks for but differs from `LAUNCHER`, so the planner takes it
 * for a link of ours that has to be renewed, not for an installed command.
 */
const moved: Existing = { kind: "link", target: `/old${LAUNCHER}`, dangling: true };
const OTHER: Existing = { kind: "other" };

/** A Mac with these folders on the PATH: whether they can be written to, and what has the command's name there. */
function macWith(folders: Record<string, [writable: boolean, existing?: Existing]>) {
  const probe = (dir: string) => {
    // A folder that is not in the table counts as empty and not writable. `planUninstall` needs
    // this, as it also probes install folders that are not on the PATH.
    const [writable, existing = null] = folders[dir] ?? [false];
    return { writable, existing };
  };
  // The order of the keys is the order of the PATH, which decides what shadows what: `/sw/bin`
  // written before `/Users/ada/.local/bin` is found first.
  return { path: Object.keys(folders), home: "/Users/ada", launcher: LAUNCHER, probe };
}

// The expected text is the action, the folder and what comes before it. In the first case
// `/usr/local/bin` is the first candidate but cannot be written to, so `/opt/homebrew/bin` wins;
// alone, it is still chosen, with an administrator's rights. `/sw/bin` can be written to but is no
// install folder, hence "manual".
test.each([
  [
    "a folder that can be written to",
    { "/usr/local/bin": [false], "/opt/homebrew/bin": [true] },
    "link /opt/homebrew/bin",
  ],
  ["only the administrator's", { "/usr/local/bin": [false] }, "link as admin /usr/local/bin"],
  ["none of the folders", { "/usr/bin": [false], "/sw/bin": [true] }, "manual"],
  ["the command", { "/opt/homebrew/bin": [true], "/Users/ada/bin": [true, ours] }, "none /Users/ada/bin"],
  [
    "the command, behind another one",
    { "/sw/bin": [true, OTHER], "/Users/ada/.local/bin": [true, ours] },
    "none /Users/ada/.local/bin, behind /sw/bin/tarn",
  ],
  [
    "a link to where the application was",
    { "/opt/homebrew/bin": [true], "/Users/ada/bin": [true, moved] },
    "link /Users/ada/bin",
  ],
  ["another program", { "/usr/local/bin": [true, OTHER] }, "conflict /usr/local/bin"],
] as const)("with %s on the PATH", (_has, folders, expected) => {
  const plan = planInstall(macWith(folders as unknown as Parameters<typeof macWith>[0]));
  // A manual plan has no `link` or `shadowedBy`, so it must be dealt with before they are read.
  if (plan.action === "manual") return expect("manual").toBe(expected);
  const admin = "admin" in plan && plan.admin ? " as admin" : "";
  const behind = plan.shadowedBy ? `, behind ${plan.shadowedBy}` : "";
  expect(`${plan.action}${admin} ${plan.link.replace(/\/tarn$/, "")}${behind}`).toBe(expected);
});

test("the links of all copies of the application go, and no other program", () => {
  // The results come in the order of the install folders, then the rest of the PATH.
  // `/usr/local/bin` cannot be written to, so its link needs the administrator.
  const mac = macWith({ "/usr/local/bin": [false, ours], "/Users/ada/bin": [true, moved], "/sw/bin": [true, OTHER] });
  expect(planUninstall(mac)).toEqual({
    remove: [
      { link: "/usr/local/bin/tarn", admin: true },
      { link: "/Users/ada/bin/tarn", admin: false },
    ],
    kept: ["/sw/bin/tarn"],
  });
});

/** A home with `bin` on its PATH, and an application with hostile characters in its place. */
async function home(place = "") {
  const { HOME, SHELL } = await withShell(`export PATH="$HOME/bin:/usr/bin:/bin"`);
  // Quotes, a backslash and a command substitution in the path would show up as a wrong link or a
  // stray file `bad` if a shell ever read them unquoted.
  const launcher = join(HOME, place, `My "$(touch bad)" 'App' \\.app/Contents/Resources/cli/bin/tarn`);
  await mkdir(join(launcher, ".."), { recursive: true });
  await copyFile(join(import.meta.dirname, "tarn"), launcher);
  // 0 is the first button, so a question that a test does not prepare for is answered with
  // "Replace" or "Install tarn".
  const message = vi.fn<Platform["message"]>(async () => 0);
  const command = new TerminalCommand({ launcher, home: HOME, env: { HOME, SHELL }, message });
  const told = () => message.mock.lastCall![0];
  return { HOME, launcher, command, message, told, link: join(HOME, "bin/tarn") };
}

test("the command is put on the PATH, told of, and taken away", async () => {
  const { command, launcher, link, told } = await home();
  // `~/bin` does not exist yet. `canWrite` goes by its parent, and `linkUnprivileged` makes the
  // folder.
  expect(await command.install()).toBe("installed");
  expect(await readlink(link)).toBe(launcher);
  expect(told().detail).toBe(`Open a new terminal and run \`tarn\`.\n\n${link} → ${launcher}`);
  expect(await command.install()).toBe("already");
  expect(await command.uninstall()).toBe("removed");
  expect(told().detail).toBe(`Removed: ${link}`);
  expect(await command.uninstall()).toBe("none");
});

test("another program of that name is replaced only when the person says so, and a folder never", async () => {
  const { HOME, command, launcher, link, message } = await home();
  await mkdir(join(HOME, "bin"));
  await writeFile(link, "theirs");
  // 1 is "Cancel", for this one question. The second install gets the default 0 and replaces the
  // file.
  message.mockResolvedValueOnce(1);
  expect(await command.install()).toBe("cancelled");
  expect(await readFile(link, "utf8")).toBe("theirs");
  expect(await command.install()).toBe("installed");
  expect(await readlink(link)).toBe(launcher);

  // With a folder in the link's place the person again answers "Replace", but a link cannot be
  // renamed over a folder. The listing then shows that the draft link was cleared away too.
  await rename(link, join(HOME, "away"));
  await mkdir(link);
  expect(await command.install()).toBe("failed");
  expect(await readdir(join(HOME, "bin"))).toEqual(["tarn"]);
});

test("the person is asked once, and the link follows the application when that was moved", async () => {
  const { HOME, command, launcher, link, message } = await home();
  const offer = { offered: vi.fn(async () => false), markOffered: vi.fn(async () => {}) };
  message.mockResolvedValueOnce(1);
  await command.offer(offer);
  expect([message.mock.calls.length, offer.markOffered.mock.calls.length]).toEqual([1, 1]);
  offer.offered.mockResolvedValue(true);
  await command.offer(offer);
  expect(message).toHaveBeenCalledOnce();

  await mkdir(join(HOME, "bin"));
  // The target is missing but ends like a launcher of ours. The link is mended without a question,
  // even though `offered` now says true, because mending comes before that check.
  await symlink("/gone/Tarnwick.app/Contents/Resources/cli/bin/tarn", link);
  await command.offer(offer);
  expect(await readlink(link)).toBe(launcher);
  expect(message).toHaveBeenCalledOnce();
});

test("no link leads to where a Mac runs an application that was only downloaded", async () => {
  const { command, link, message } = await home("AppTranslocation/1/d");
  const markOffered = vi.fn(async () => {});
  await command.offer({ offered: async () => false, markOffered });
  // The offer is not marked as made either, so the question can still come once the application
  // runs from a lasting place.
  expect([message.mock.calls, markOffered.mock.calls]).toEqual([[], []]);
  expect(await command.install()).toBe("failed");
  await expect(lstat(link)).rejects.toThrow("ENOENT");
});

test("an administrator's command takes any name, and puts nothing into a folder that is in the way", async () => {
  const folder = await temporaryFolder();
  const name = `a 'b' "c" $(touch bad) \\n; touch bad\n`;
  const [link, launcher] = [join(folder, name, "tarn"), join(folder, `${name}.app`)];
  // AppleScript takes a backslash for the sign that the next character is meant as it stands.
  const script = adminScript(adminLinkCommand(link, launcher), `Add it to ${folder}.`);
  // Reads the AppleScript text back as AppleScript would: an unescaped quote inside the command
  // would end the text early and the pattern would not match.
  const [, text] = /^do shell script "((?:[^"\\]|\\.)*)" with prompt "[^"]*" with administrator privileges$/s.exec(
    script,
  )!;
  // Running in `folder` means that a `touch bad` that got loose would leave its file where the
  // last listing finds it.
  const run = (command: string) => spawnSync("sh", ["-c", command], { cwd: folder }).status;
  expect(run(text!.replaceAll(/\\(.)/gs, "$1"))).toBe(0);
  expect(await readlink(link)).toBe(launcher);
  expect(run(adminRemoveCommand(link))).toBe(0);
  await mkdir(link);
  // The link is now a real folder, so both tests before `ln` fail and the command stops there.
  expect(run(adminLinkCommand(link, launcher))).not.toBe(0);
  expect([await readdir(link), await readdir(folder)]).toEqual([[], [name]]);
});

test("tarn opens the folder that is named, whatever its name, else the one that the person is in", async () => {
  const { HOME, launcher, command, link } = await home();
  await command.install();
  // Stands in for the system's `open` by coming first on the PATH. It ends each argument with a
  // NUL, as a name may hold a newline.
  await writeFile(join(HOME, "open"), `#!/bin/sh\nprintf '%s\\0' "$@" > "${HOME}/opened"\n`);
  // The second path is the link, and `chmod` follows it to the launcher.
  for (const program of ["open", "bin/tarn"]) await chmod(join(HOME, program), 0o755);
  const opened = async (cwd: string, ...args: string[]) => {
    // `CDPATH` and `OLDPWD` are traps for a plain `cd`: `usr` could lead to `/usr`, and `-` to the
    // folder before.
    execFileSync(link, args, { cwd, env: { PATH: `${HOME}:/usr/bin:/bin`, CDPATH: "/", OLDPWD: "/" } });
    return (await readFile(join(HOME, "opened"), "utf8")).split("\0").slice(0, -1);
  };
  const app = launcher.replace("/Contents/Resources/cli/bin/tarn", "");
  const names = ["plain", "two words", "-", "--args", "usr", "$(touch bad)", `'"\\`, "*", "ends\n", "ü 日本"];
  for (const name of names) {
    const folder = join(HOME, "code", name);
    await mkdir(folder, { recursive: true });
    expect(await opened(join(HOME, "code"), name)).toEqual(["-a", app, folder]);
    expect(await opened(folder, ".")).toEqual(["-a", app, folder]);
    expect(await opened(folder)).toEqual(["-a", app, folder]);
  }
  expect(spawnSync(link, ["missing"], { cwd: HOME }).status).not.toBe(0);
  await expect(lstat(join(HOME, "code/bad"))).rejects.toThrow("ENOENT");
});
