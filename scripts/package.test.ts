import { execFileSync } from "node:child_process";
import { cpSync, globSync, mkdirSync, readFileSync, renameSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { listPackage } from "@electron/asar";
import { expect, test } from "vitest";
import { RunningController } from "#test/controller.ts";
import { describeWith } from "#test/machine.ts";
import { runGit } from "#test/repository.ts";
import { layOutShell } from "#test/shell-stand-in.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { ownMacShell } from "./mac-shell.ts";
import { packageApplication } from "./package.ts";

/** How a program for Macs begins. */
const MAC_PROGRAM = "cffaedfe";

describeWith("the package registry", "a packed application", () => {
  test("has a Mac's programs, its own name and links, and works with no checkout beside it", async () => {
    const folder = await temporaryFolder();
    const shell = join(folder, "shell");
    layOutShell(shell);
    // Without a feed the target is a plain folder, not a zip, and electron-builder calls the one
    // for x64 `mac`, without the processor's name.
    await packageApplication({ processors: ["x64"], output: join(folder, "packed"), shell, feed: undefined });
    const contents = join(folder, "Tarnwick.app/Contents");
    // From its new place, anything that still pointed into the output folder would not be found.
    renameSync(join(folder, "packed/mac/Tarnwick.app"), join(folder, "Tarnwick.app"));

    // Takes out line breaks and indentation, so that a key and its value stand side by side and
    // can be found as one string.
    const properties = readFileSync(join(contents, "Info.plist"), "utf8").replaceAll(/\s*\n\s*/g, "");
    for (const name of ["CFBundleName", "CFBundleExecutable"])
      expect(properties).toContain(`<key>${name}</key><string>Tarnwick</string>`);
    expect(properties).toContain("<key>CFBundleURLSchemes</key><array><string>tarn-local</string></array>");
    for (const asked of ["Microphone", "LocalNetwork"])
      expect(properties).toContain(`<key>NS${asked}UsageDescription</key>`);
    const resources = join(contents, "Resources");
    expect(listPackage(join(resources, "app.asar"), { isPack: false })).toEqual(
      expect.arrayContaining(["/dist/main/main.js", "/dist/bridge/electron.cjs", "/dist/renderer/index.html"]),
    );
    // The controller reads them where they lie.
    expect(globSync("app.asar.unpacked/dist/preview-bridge/*.js", { cwd: resources })).toHaveLength(2);
    const programs = globSync(["node-engine/bin/*", "node_modules/@img/*/lib/*.{node,dylib}"], { cwd: resources });
    expect(programs).toHaveLength(4);
    // Compares the first four bytes, which make eight hexadecimal digits. A program for Linux,
    // taken from this machine by mistake, begins differently.
    for (const program of programs)
      expect(readFileSync(join(resources, program)).toString("hex", 0, 4), program).toBe(MAC_PROGRAM);

    const licenses = readFileSync(join(resources, "licenses.txt"), "utf8");
    // The list names packages as `name version`, divided by commas. The start of a line or a comma
    // before the name keeps `vue` from being found at the end of a longer name.
    for (const name of ["vue", "sharp", "@fontsource/commit-mono", "mdast-util-math"])
      expect(licenses).toMatch(new RegExp(`(?:^|, )${name} \\d`, "m"));

    // This machine can't run them, so its own take their place.
    cpSync("node_modules/@img", join(resources, "node_modules/@img"), { recursive: true });
    const unpacked = join(resources, "app.asar.unpacked/dist/controller");
    // With `-p`, Node resolves `require` from the working folder. From here it climbs up to
    // `Resources/node_modules`, as it does for the packed controller.
    const elsewhere = { cwd: unpacked, encoding: "utf8" } as const;
    const loaded = "typeof require('sharp') + typeof require('@1password/sdk').createClient";
    // Two results of `typeof` put together, and the line break that `-p` prints.
    expect(execFileSync(process.execPath, ["-p", loaded], elsewhere)).toBe("functionfunction\n");
    const args = [`--resources=${resources}`];
    // `await using` disposes of the controller even when an expectation below fails.
    await using controller = new RunningController(join(folder, "data"), {}, join(unpacked, "main.js"), args);
    await controller.next(({ ready }) => ready === true);
    await controller.request("createProjectFromTemplate", { templateId: "todo-app", parentPath: folder });
    // No output means that the new project has neither changed nor untracked files.
    expect(runGit(join(folder, "todo-app"), "status", "--short")).toBe("");
    // Outside of the application, which an update replaces while agents work on.
    expect(globSync("data/engine-programs/*/node-engine/engine.cjs", { cwd: folder })).toHaveLength(1);
    expect(await controller.close()).toEqual([]);
  });
});

test("npm start opens a Mac's shell under the application's name, which starts the checkout", async () => {
  const cache = await temporaryFolder();
  const shell = join(cache, "shell");
  layOutShell(shell);
  // Ages in days, one on each side of `KEEP_MS`. The age is that of the file `complete`, which
  // `ownMacShell` touches at each use.
  for (const [name, days] of Object.entries({ running: 1, outdated: 8 })) {
    const used = join(cache, "desktop-shell", name, "complete");
    mkdirSync(dirname(used), { recursive: true });
    writeFileSync(used, "");
    // `utimesSync` takes seconds, while `Date.now()` gives milliseconds.
    const at = Date.now() / 1_000 - days * 86_400;
    utimesSync(used, at, at);
  }
  const program = await ownMacShell({ shell, cache });
  // Old shells are cleared only when a new one has to be made, as here, where the cache holds none
  // for the current hash.
  expect(globSync("desktop-shell/{running,outdated}", { cwd: cache })).toEqual(["desktop-shell/running"]);
  expect(program).toMatch(/\/Tarnwick\.app\/Contents\/MacOS\/Tarnwick$/);
  expect(readFileSync(join(program, "../../Info.plist"), "utf8")).toContain("<string>tarn-local</string>");
  // The development shell is packed without an archive, so its entry is a plain file under
  // `Resources/app`.
  const entry = join(program, "../../Resources/app/dist/main/main.js");
  // The entry is a single `import` of a file URL, which has to lead to this checkout's `dist`.
  const [, start] = /import\("(.+)"\)/.exec(readFileSync(entry, "utf8"))!;
  expect(start).toBe(new URL("../dist/main/main.js", import.meta.url).href);
  // Writing a file again changes its `ctime`, so an equal one shows that the second call took the
  // finished shell and packed nothing.
  const made = statSync(program).ctimeMs;
  await ownMacShell({ shell, cache });
  expect(statSync(program).ctimeMs).toBe(made);
});
