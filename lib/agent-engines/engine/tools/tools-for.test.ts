/*
 * Runs the tools as a model would call them and checks their answers, the files left behind and
 * the events sent. The first group of tests runs once in a plain folder and once in a container,
 * and is skipped where the machine lacks what it needs. The later tests use the default place and
 * look at patches, stale files, overlong output and the choice of tools. Calls within a test build
 * on one another: what was read, written or started earlier decides what later ones answer.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { chmod, mkdir, readFile, rm, stat, symlink, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { hasSandboxImage, type ToolRunStart, toolRun } from "#test/tool-calls.ts";
import { writeLimit } from "../place-limit.ts";

/**
 * Awaited before the tests are declared, because `skipIf` needs the answer at that moment. Null
 * means that writing cannot be limited here.
 */
const limit = await writeLimit();
const places = [
  { place: "folder", isHere: true },
  { place: "container", isHere: hasSandboxImage() },
] as const;

describe.for(places)("in a $place", ({ place, isHere }) => {
  test.skipIf(!isHere)("tools find, read, change and run things, and tell of it", async () => {
    const { call, folder, events } = await toolRun({ place });
    // The test writes through the host's path, but an absolute pattern must use the path that the
    // tools see, which is another one in the container.
    const top = place === "container" ? "/workspace" : folder;
    await mkdir(join(folder, "node_modules/x"), { recursive: true });
    await writeFile(join(folder, ".gitignore"), "node_modules\n");
    // Holds `hello` as well, so it would show up in the Grep below if ignored folders were
    // searched.
    await writeFile(join(folder, "node_modules/x/greet.js"), "hello()\n");
    // The Windows line ends matter: the Edit below gives its text with `\n` alone and must still
    // fit.
    await writeFile(join(folder, "run.sh"), "echo hello\r\necho you\r\n");
    await chmod(join(folder, "run.sh"), 0o755);

    // The order counts. Write makes the file that Glob and Grep find, and Read has to come before
    // Edit. After the first Edit `echo` is still there twice, so the next one is refused as
    // ambiguous. Reading `.gitignore` past its end shows nothing of it and does not allow
    // replacing it.
    const calls: [name: string, args: object, text: string | RegExp][] = [
      ["Write", { path: "src/greet.js", content: "export const greet = () => 'hello';\n" }, "Created src/greet.js."],
      ["Glob", { pattern: "*.{js,sh}" }, "run.sh\nsrc/greet.js"],
      ["Glob", { pattern: "*.js", path: "src" }, "src/greet.js"],
      ["Glob", { pattern: `${top}/*.{js,sh}` }, "run.sh"],
      ["Grep", { pattern: "hel+o" }, /^run.sh:1:echo hello\s*\nsrc\/greet.js:1:export const greet/],
      ["Grep", { pattern: "HELLO" }, "Nothing found."],
      ["Grep", { pattern: "(?i)HELLO", glob: "*.sh" }, /^run.sh:1:echo hello\s*$/],
      ["Grep", { pattern: "hello", path: "source" }, "There is no source."],
      ["Grep", { pattern: "hello", glob: "*.ts" }, "No file in . fits *.ts, so nothing was searched."],
      ["Glob", { pattern: "*", path: "source" }, "There is no source."],
      ["Glob", { pattern: "*", path: "run.sh" }, "run.sh is no folder."],
      ["SymbolSearch", { query: "greet", path: "source" }, "There is no source."],
      ["StructuralEdit", { pattern: "a", rewrite: "b", language: "js", paths: ["source"] }, "There is no source."],
      ["Read", { path: "run.sh" }, "1\techo hello\n2\techo you"],
      ["Read", { path: "run.sh", offset: 2 }, "[Lines 2 to 2 of 2.]\n2\techo you"],
      ["Edit", { path: "run.sh", oldString: "hello\necho you", newString: "bye\necho all" }, "Changed run.sh."],
      ["Edit", { path: "run.sh", oldString: "echo", newString: "printf" }, /^oldString is in run.sh 2 times/],
      ["Edit", { path: "run.sh", oldString: "nope", newString: "" }, /^oldString is not in run.sh/],
      ["Read", { path: ".gitignore", offset: 9 }, ".gitignore ends with line 1."],
      ["Write", { path: ".gitignore", content: "" }, ".gitignore exists already. Read it before you replace it."],
    ];
    for (const [name, args, text] of calls) expect((await call(name, args)).text).toEqual(matching(text));

    // The new text came with `\n` and was written with the line ends of the file.
    expect(await readFile(join(folder, "run.sh"), "utf8")).toBe("echo bye\r\necho all\r\n");
    // The mask drops the bits for the kind of file and leaves the permissions.
    expect((await stat(join(folder, "run.sh"))).mode & 0o777).toBe(0o755);
    // Of all the calls above just two changed something, and the refused ones leave no event. Both
    // lines of `run.sh` were replaced, hence 2 and 2.
    expect(events.filter(({ kind }) => kind === "file.change").map(({ data }) => data)).toEqual([
      { path: "src/greet.js", kind: "create", additions: 1, deletions: 0 },
      { path: "run.sh", kind: "modify", additions: 2, deletions: 2 },
    ]);
  });

  test.skipIf(!isHere)("a file keeps its encoding and its mark, and its permissions when it moves", async () => {
    const { call, folder } = await toolRun({ place });
    // Read as Latin-1, each byte is one character, so the expected strings below spell out bytes.
    const bytes = (name: string) => readFile(join(folder, name), "latin1");
    await writeFile(join(folder, "latin.txt"), "Grüße\nzwei\n", "latin1");
    // Bytes 0x80 and 0x96 are `€` and `–` in Windows-1252, while 0x81 has no character there and
    // has to survive as it is.
    await writeFile(join(folder, "windows.txt"), "5 \u0080 \u0096 \u0081\n", "latin1");
    // Still taken for UTF-8: `ü` and `ß` make 4 bytes of valid sequences, which is more than twice
    // the 1 stray byte.
    await writeFile(join(folder, "mixed.txt"), withStrayByte("Grüße\nStra~e\nzwei\n"));
    await writeFile(join(folder, "marked.sh"), "\ufeffeins\r\nzwölf\r\n");
    await writeFile(join(folder, "wide.txt"), "\ufeff中文", "utf16le");
    await chmod(join(folder, "marked.sh"), 0o750);
    const patch = (...lines: string[]) => ({ patch: ["*** Begin Patch", ...lines, "*** End Patch"].join("\n") });

    const calls: [name: string, args: object, text: string | RegExp][] = [
      ["Read", { path: "latin.txt" }, "[Lines 1 to 2 of 2. Not UTF-8; shown as Windows-1252.]\n1\tGrüße\n2\tzwei"],
      ["Write", { path: "latin.txt", content: "Grüße\nStraße\nzwei\n" }, "Replaced latin.txt."],
      ["Edit", { path: "latin.txt", oldString: "Straße", newString: "Wände" }, "Changed latin.txt."],
      ["Write", { path: "latin.txt", content: "5 €\n" }, /^"€" cannot stand in this file, which is not UTF-8/],
      [
        "ApplyPatch",
        patch("*** Add File: new.txt", "+ü", "*** Update File: latin.txt", "-zwei", "+→"),
        /^The patch does not fit latin.txt: "→" cannot stand/,
      ],
      ["ApplyPatch", patch("*** Update File: latin.txt", " Wände", "-zwei", "+zwölf"), "Changed latin.txt."],
      ["Read", { path: "windows.txt" }, /^\[.*\]\n1\t5 € – \u0081$/],
      ["Write", { path: "windows.txt", content: "„5 € – \u0081“\n" }, "Replaced windows.txt."],
      ["Read", { path: "mixed.txt" }, "1\tGrüße\n2\tStra\ufffde\n3\tzwei"],
      ["Edit", { path: "mixed.txt", oldString: "Grüße", newString: "Grüße →" }, "Changed mixed.txt."],
      ["Write", { path: "mixed.txt", content: "Stra\ufffde\n" }, /^"\ufffd" stands for bytes of this file/],
      ["ApplyPatch", patch("*** Update File: mixed.txt", " Stra\ufffde", "-zwei", "+zwölf"), "Changed mixed.txt."],
      ["Read", { path: "wide.txt" }, /^wide.txt is text in UTF-16/],
      ["Edit", { path: "wide.txt", oldString: "-", newString: "" }, /^wide.txt is text in UTF-16/],
      [
        "ApplyPatch",
        patch("*** Update File: marked.sh", "*** Move to: bin/go.sh", "+null", " eins", "-zwölf", "+elf"),
        "Changed bin/go.sh, marked.sh.",
      ],
    ];
    for (const [name, args, text] of calls) expect((await call(name, args)).text).toEqual(matching(text));

    expect(await bytes("latin.txt")).toBe("Grüße\nWände\nzwölf\n");
    // `„` became byte 0x84 and `“` became 0x93, the reverse of how they are read.
    expect(await bytes("windows.txt")).toBe("\u00845 \u0080 \u0096 \u0081\u0093\n");
    // The stray byte came through an edit and a patch on the lines around it.
    expect(await readFile(join(folder, "mixed.txt"))).toEqual(withStrayByte("Grüße →\nStra~e\nzwölf\n"));
    // The line added at the top stands behind the mark, not before it, and the Windows line ends
    // are kept.
    expect(await readFile(join(folder, "bin/go.sh"), "utf8")).toBe("\ufeffnull\r\neins\r\nelf\r\n");
    expect((await stat(join(folder, "bin/go.sh"))).mode & 0o777).toBe(0o750);
    // The patch that would have added this file failed at `latin.txt`, so none of it was carried
    // out.
    expect(existsSync(join(folder, "new.txt"))).toBe(false);

    // The second edit looks for text that exists only once the first is done, so edits have to
    // build on each other.
    const edits = [
      { oldString: "Grüße\nWände\nzwölf", newString: "Gruss" },
      { oldString: "Gruss", newString: "Gruß" },
    ];
    await call("MultiEdit", { path: "latin.txt", edits });
    expect(await bytes("latin.txt")).toBe("Gruß\n");
  });

  test.skipIf(!isHere)("a command gives its record, and takes everything along that it started", async () => {
    const { call, events, folder } = await toolRun({ place });
    // A process left behind that shows itself: once `go` exists it creates `late`. The test can so
    // find out later whether it was still alive.
    const left = "(until [ -e go ]; do sleep 0.1; done; touch late) &";
    // `exit 3` comes while the loop is still waiting, so the command has to end without it.
    const command = `echo out; echo err >&2; ${left} exit 3`;
    const { result } = await call("Bash", { command });
    expect(result).toEqual({
      status: "failed",
      command,
      cwd: place === "folder" ? folder : "/workspace",
      output: "out\nerr\n",
      exitCode: 3,
      durationMs: expect.any(Number),
      outputBytes: 8,
      timedOut: false,
      outputTruncated: false,
    });
    // What went to the error stream arrives in the same chunk, under `stdout`.
    expect(events).toContainEqual({
      kind: "tool.output",
      data: { id: "call-1", chunk: "out\nerr\n", stream: "stdout" },
    });

    // `yes` writes without end, so both the time and the output have to be cut off. `setsid` puts
    // the sleep into a session of its own, out of reach of a signal to the command's process
    // group.
    const endless = await call("Bash", { command: `setsid sleep 9 & ${left} yes`, timeoutMs: 3_000 });
    expect(endless.result).toMatchObject({
      status: "timed out",
      exitCode: null,
      timedOut: true,
      outputTruncated: true,
    });
    expect(endless.text.length).toBeLessThan(120_000);
    // Creating `go` would wake the loops of both commands above. They look every 0.1 seconds, so
    // one second is plenty for `late` to appear if one survived.
    expect((await call("Bash", { command: "touch go; sleep 1; ls" })).result).toMatchObject({
      output: expect.not.stringContaining("late"),
    });
  });

  test.skipIf(!isHere)("a server goes on in the background until it is stopped", async () => {
    const { call } = await toolRun({ place });
    // `read` blocks while its input stays open, so a tick proves that a background command gets no
    // input to wait for.
    const command = "echo ready; read -r _; while sleep 0.1; do echo tick; done";
    const { result } = await call("Bash", { command, background: true });
    expect(result).toMatchObject({ status: "running", jobId: "job-1" });
    let output = (result as { output: string }).output;
    // Output is added up because a call gives what came since the last one; a repeated `ready`
    // would break the match below.
    while (!output.includes("tick"))
      output += ((await call("BashOutput", { jobId: "job-1" })).result as { output: string }).output;
    expect(output).toMatch(/^ready\ntick\n/);
    expect((await call("BashKill", { jobId: "job-1" })).result).toMatchObject({ status: "stopped" });
    expect((await call("BashOutput", { jobId: "job-2" })).text).toBe("There is no job-2 in this run.");
  });

  test.skipIf(!isHere)("no path leads out, and none into Git's own data", async () => {
    const { call, folder, scratch } = await toolRun({ place });
    await writeFile(join(scratch, "secret"), "secret");
    await symlink(place === "folder" ? scratch : "/etc", join(folder, "out"));
    // The target does not exist, so a check that looks at existing files alone would let Write
    // create it outside.
    await symlink("../elsewhere", join(folder, "dead"));
    await mkdir(join(folder, ".git"));
    // Opening a pipe without a writer blocks, so it has to be refused before it is read.
    await call("Bash", { command: "mkfifo pipe; mkdir -p .git/hooks" });
    const outside = ["../secret", "out/secret", "dead", "/etc/passwd"];
    for (const path of outside) {
      expect((await call("Read", { path })).text).toBe(`${path} lies outside the workspace.`);
      expect((await call("Write", { path, content: "" })).text).toBe(`${path} lies outside the workspace.`);
    }
    expect((await call("Read", { path: "pipe" })).text).toBe("pipe is no ordinary file.");
    expect((await call("Write", { path: "pipe", content: "" })).text).toBe("pipe is no ordinary file.");
    // `.GIT` is the same folder on file systems that ignore case, and a `.git` further down counts
    // as well.
    for (const path of [".git/config", ".GIT/config", ".git/hooks/pre-commit", "sub/.git"])
      expect((await call("Write", { path, content: "" })).text).toMatch("belongs to Git itself");
  });

  // In a plain folder this rests on the limit found at the top; a container needs none.
  const isLimited = place === "container" || limit !== null;
  test.skipIf(!isHere || !isLimited)("the shell of a run that only asks can look and keep nothing", async () => {
    const { call, names, folder } = await toolRun({ place, input: { mode: "asking" } });
    await writeFile(join(folder, "notes"), "kept");
    expect(names).not.toContain("Write");
    // The steps are joined by `;` so that the failed write to `notes` does not stop the rest. The
    // temporary folder stays writable, and the last step tries a connection through Bash's own
    // `/dev/tcp`.
    const command = "cat notes; echo x >notes; echo y >$TMPDIR/y && cat $TMPDIR/y; exec 3<>/dev/tcp/127.0.0.1/9";
    const { output } = (await call("Bash", { command })).result as { output: string };
    // The flag `s` lets the dots run across lines.
    expect(output).toMatch(/^kept.*Read-only file system\ny\n.*(?:refused|unreachable)/s);
    expect(await readFile(join(folder, "notes"), "utf8")).toBe("kept");
  });
});

/** UTF-8 but for the byte at "~". */
function withStrayByte(text: string): Buffer {
  // `~` is one byte, so the length stays. 0xdf would begin a sequence of two bytes in UTF-8, but
  // the letter after it cannot continue one.
  const bytes = Buffer.from(text);
  bytes[bytes.indexOf("~")] = 0xdf;
  return bytes;
}

/**
 * `toEqual` accepts such a matcher, so one table can hold exact answers and patterns.
 */
const matching = (text: string | RegExp) => (typeof text === "string" ? text : expect.stringMatching(text));

test("an edit undoes nobody else's, and its whole patch fits or nothing changes", async () => {
  const { call, folder } = await toolRun();
  const file = join(folder, "a.py");
  // In an older encoding: what the edits leave alone stays as it is.
  await writeFile(file, Buffer.from("def a():\n    return 'é'\n\ndef b():\n    return 1\n", "latin1"));
  await call("Read", { path: "a.py" });
  // The removed line has two spaces where the file has four, and still has to fit. The change to
  // `c.txt` comes last, so a misfit there shows whether the earlier parts were held back.
  const patch = (path: string, line: string) =>
    `*** Begin Patch\n*** Update File: a.py\n@@ def b():\n-  return 1\n+    return 2\n*** Add File: ${path}\n+new\n*** Update File: c.txt\n-${line}\n*** End Patch`;
  await writeFile(join(folder, "c.txt"), "one\ntwo\n");
  expect((await call("ApplyPatch", { patch: patch("new.txt", "three") })).text).toBe(
    "The patch does not fit c.txt: these lines are not there, or not in this order:\nthree",
  );
  // `new.txt` is missing from the list, though its part of the patch came before the one that
  // failed.
  expect((await call("Glob", { pattern: "*" })).text).toBe("a.py\nc.txt");
  expect((await call("ApplyPatch", { patch: patch("new.txt", "two") })).text).toBe("Changed a.py, new.txt, c.txt.");
  // `é` is still a single byte, which reading as Latin-1 shows.
  expect(await readFile(file, "latin1")).toBe("def a():\n    return 'é'\n\ndef b():\n    return 2\n");

  // Written past the tools, as another program would, so what the run has seen of the file is out
  // of date.
  await writeFile(file, "def other(): pass\n");
  const edits = [{ oldString: "other", newString: "mine" }];
  expect((await call("MultiEdit", { path: "a.py", edits })).text).toBe(
    "a.py changed since you read it. Read it again.",
  );
  await call("Read", { path: "a.py" });
  // The first edit turns the one `other` into `mine`, so the second finds nothing, and the first
  // must not be kept either.
  const late = [...edits, { oldString: "other", newString: "" }];
  expect((await call("MultiEdit", { path: "a.py", edits: late })).text).toMatch(/^Edit 2: oldString is not in a.py/);
  expect(await readFile(file, "utf8")).toBe("def other(): pass\n");
});

test("a patch that names a file in two ways loses no edit", async () => {
  const { call, folder } = await toolRun();
  await writeFile(join(folder, "a.txt"), "one\ntwo\n");
  await writeFile(join(folder, "b.txt"), "three\n");
  await symlink("a.txt", join(folder, "link.txt"));
  const first = "*** Update File: a.txt\n-one\n+1";
  // Three spellings of `a.txt`, one of them a link, and a new file that is also the target of a
  // move. The error names the path as the later entry writes it.
  const cases: [path: string, entry: string][] = [
    ["./a.txt", "*** Update File: ./a.txt\n-two\n+2"],
    [join(folder, "a.txt"), `*** Update File: ${join(folder, "a.txt")}\n-two\n+2`],
    ["link.txt", "*** Delete File: link.txt"],
    ["./new.txt", "*** Add File: new.txt\n+new\n*** Update File: b.txt\n*** Move to: ./new.txt\n-three\n+3"],
  ];
  for (const [path, entry] of cases)
    expect((await call("ApplyPatch", { patch: `*** Begin Patch\n${first}\n${entry}\n*** End Patch` })).text).toBe(
      `The patch names ${path} twice. Put its changes together.`,
    );
  // The change to line one, which stands first in each patch, was not made either.
  expect(await readFile(join(folder, "a.txt"), "utf8")).toBe("one\ntwo\n");
});

test("what is too long for a model lies in a file that it can read", async () => {
  const threadId = randomUUID();
  const scratch = await temporaryFolder();
  // The thread has rested for long.
  await mkdir(join(scratch, threadId));
  // Sets the times to one second after the start of 1970, so the folder looks old to whatever goes
  // by age.
  await utimes(join(scratch, threadId), 1, 1);
  const { call } = await toolRun({ input: { threadId }, environment: { TARN_ENGINE_SCRATCH_DIR: scratch } });
  // The numbers and their line feeds come to 228,894 bytes, too much to be given whole.
  const { result } = await call("Bash", { command: "seq 1 40000" });
  const { output } = result as { output: string };
  const [, path] = /The whole text is in (\S+):/.exec(output)!;
  expect(output).toMatch(/^1\n2\n.*\n40000\n$/s);
  // Line n of this output is the number n, so the line asked for can be checked by its text.
  expect((await call("Read", { path: path!, offset: 20_000, limit: 1 })).text).toContain("20000\t20000");

  // A file now stands where the folder was, so nothing can be stored under it. The command must
  // still answer with its beginning and end, and say why the rest is lost.
  await rm(scratch, { recursive: true });
  await writeFile(scratch, "");
  const cut = (await call("Bash", { command: "seq 1 40000" })).result as { output: string };
  expect(cut.output).toMatch(/^1\n2\n.*The whole text could not be kept: .*\n40000\n$/s);
});

const reading = ["Read", "Glob", "Grep"];
const web = ["WebFetch", "WebSearch"];

// The lists are compared in order, so a tool that moves in the catalog changes the result too.
// Planning loses Bash, Write, Edit and StructuralEdit, while the verifying run has a shell but
// nothing that edits files.
test.for<[ToolRunStart, string[]]>([
  [
    { engineId: "api:openai/gpt" },
    [...reading, "Bash", "Write", "Edit", "Todo", ...web, "SymbolSearch", "StructuralEdit", "Diagnose"],
  ],
  [
    { engineId: "api:openai/gpt", input: { mode: "planning" } },
    [...reading, "Todo", ...web, "SymbolSearch", "Diagnose"],
  ],
  [
    { engineId: "claude-code:opus", input: { mode: "research", modeSource: "agent", toolSurface: "verify" } },
    [
      ...[...reading, "BrowserScreenshot", "BrowserCapture", ...web, "Todo"],
      ...["SymbolSearch", "Diagnose", "Bash", "BashOutput", "BashKill"],
    ],
  ],
])("%o gets the tools of its prompt", async ([start, expected]) => {
  expect((await toolRun(start)).names).toEqual(expected);
});
