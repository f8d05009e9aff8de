/*
 * Checks the dialogs on two routes. In a Chromium window, scripts run in the page press buttons
 * and fill the path field while the dialog's promise stays pending, so each case starts a dialog,
 * drives its page and awaits the answer last. On the desktop route, shell scripts put first on
 * PATH take the place of the dialog programs, and an abort signal ends them. Both routes change
 * environment variables and restore them at their end.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openTestPlatform, type PlatformFixture } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { AppWindow } from "../types.ts";
import { browseFolders, chooseFolder, showMessage } from "./person-dialogs.ts";

describeWith("Chromium", "dialogs in a page of our own", () => {
  let fixture: PlatformFixture;
  let window: AppWindow;
  // Keeps the newest window in `window`, so that `press` and the scripts below reach the page of
  // the dialog that was opened last.
  const openWindow = () => {
    const size = { width: 500, height: 400, minWidth: 1, minHeight: 1 };
    window = fixture.platform.createWindow({ ...size, title: "", bridge: false, firstClick: false });
    return window;
  };
  /** Presses the button once it is there. */
  const press = (label: string) =>
    expect
      .poll(() =>
        window.run(`(() => {
          const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "${label}");
          button?.click();
          return button !== undefined;
        })()`),
      )
      .toBe(true);

  beforeAll(async () => {
    fixture = await openTestPlatform();
  });
  afterAll(() => fixture?.close());

  test("a message answers the pressed button, and its cancel button when its window is closed", async () => {
    const question = { type: "question" as const, message: "<b>Sure?</b>", buttons: ["Yes", "No", "Stop"] };
    const pressed = showMessage({ ...question, default: 0, cancel: 2 }, openWindow);
    // The tags have to come back as text: had the page parsed the message as markup, `textContent`
    // would be only "Sure?".
    await expect.poll(() => window.run("document.querySelector('h1')?.textContent")).toBe("<b>Sure?</b>");
    await press("No");
    // The answer is the index in `buttons`: "No" is 1.
    expect(await pressed).toBe(1);
    const closed = showMessage({ ...question, default: 0, cancel: 2 }, openWindow);
    await expect.poll(() => window.run("document.title")).toBe("<b>Sure?</b>");
    // A closed window gives no answer, so `showMessage` falls back to `cancel`, which is 2 here.
    window.close();
    expect(await closed).toBe(2);
  });

  test("a folder is found by opening others, or by its path", async () => {
    const home = join(fixture.folder, "home");
    mkdirSync(join(home, "work/inner"), { recursive: true });
    // On POSIX systems `homedir()` reads HOME, so browsing starts in the folder made above and not
    // in that of whoever runs the test.
    vi.stubEnv("HOME", home);
    const type = (path: string) => window.run(`void (document.querySelector("input").value = ${JSON.stringify(path)})`);

    const opened = browseFolders(openWindow(), { title: "Open a folder", create: false });
    await press("work");
    await press("inner");
    await expect.poll(() => window.run("document.querySelector('input').value")).toBe(join(home, "work/inner"));
    // The failed path is not kept: the page is asked anew with the last folder that was found, so
    // the second "Open" answers `work/inner`.
    await type(join(home, "none"));
    await press("Open");
    await expect.poll(() => window.run("document.querySelector('[role=alert]')?.textContent")).toContain("no folder");
    await press("Open");
    expect(await opened).toBe(join(home, "work/inner"));

    const created = browseFolders(openWindow(), { title: "Choose", button: "Create here", create: true });
    await press("work");
    await expect.poll(() => window.run("document.querySelector('input').value")).toBe(join(home, "work"));
    await type(join(home, "new"));
    await press("Create here");
    expect(await created).toBe(join(home, "new"));
    expect(existsSync(join(home, "new"))).toBe(true);

    writeFileSync(join(home, "work/hats.zip"), "");
    // With `archive` no desktop program is tried, so the signal that is already aborted has no
    // effect and the page is shown.
    const imported = chooseFolder({ title: "Import", create: false, archive: true }, openWindow, AbortSignal.abort());
    await press("work");
    await press("hats.zip");
    expect(await imported).toBe(join(home, "work/hats.zip"));
    vi.unstubAllEnvs();
  });
});

test("the desktop's own dialog answers or is cancelled, and goes with the application", async () => {
  const folder = await temporaryFolder();
  const pidFile = join(folder, "pid");
  vi.stubEnv("PATH", `${folder}:${process.env["PATH"]}`);
  const ended = new AbortController();
  const ask = (script: string) => {
    // Both names are written so that the test holds on macOS and on Linux. An exit status ends the
    // search, so no later program of the machine is reached.
    for (const name of ["zenity", "osascript"])
      writeFileSync(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o755 });
    const noWindow = () => expect.unreachable();
    return chooseFolder({ title: "Open a folder", create: false }, noWindow, ended.signal);
  };
  expect(await ask("echo /some/where/")).toBe("/some/where");
  expect(await ask("exit 1")).toBeNull();
  // `exec` puts `sleep` in the place of the shell under the same process id, so the id in the file
  // is that of the process that has to end.
  const open = ask(`echo $$ > ${pidFile}; exec sleep 60`);
  // The line break shows that the id was written whole; the file exists a moment before it has
  // content.
  await expect.poll(() => existsSync(pidFile) && readFileSync(pidFile, "utf8")).toMatch(/\d\n/);
  ended.abort();
  expect(await open).toBeNull();
  await expect
    .poll(() => {
      try {
        // Signal 0 only asks whether the process exists, and throws once it does not.
        return process.kill(Number(readFileSync(pidFile, "utf8")), 0);
      } catch {
        return "gone";
      }
    })
    .toBe("gone");
  vi.unstubAllEnvs();
});
