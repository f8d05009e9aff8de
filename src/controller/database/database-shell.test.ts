/*
 * Runs the scripts of databaseShell in a real bash on this machine, in place of one inside a
 * container. The cases cover input that must arrive unchanged, each way a client can end, and the
 * time limit, for a single client and for two side by side.
 */
import { expect, test } from "vitest";
import { dockerCommand } from "#sandbox/adapters/docker/runner.ts";
import { databaseShell } from "./database-shell.ts";

const bash = dockerCommand("bash", process.env);
/**
 * The Docker arguments are ignored. Only the script in options.input and the limits reach bash.
 */
const shell = databaseShell((_args, options) => bash(["-s"], options), { endpoint: "", container: "" });
const LIMITS = { timeoutMs: 30_000 };
const sh = (script: string, stdin = "") => ({ argv: ["sh", "-c", script], stdin });

test("a client reads its input byte for byte, also beside another", async () => {
  const input = 'it\'s $HOME \\n `x`\0\r\n"ü"\n';
  expect(await shell.exec({ argv: ["cat"], stdin: input }, LIMITS)).toBe(input);
  // More than the 65,536 bytes that a Linux pipe holds by default, so the first client stays
  // blocked until the script reads descriptor 3.
  const long = "x".repeat(200_000);
  expect(await shell.execBoth([sh("cat", long), sh("cat", input)], LIMITS)).toEqual([long, input]);
});

test.each([
  ["exits 0 without reading", "exit 0", null],
  ["fails", "echo out; echo bad >&2; exit 3", { name: "ClientFailed", output: "bad" }],
  [
    "is ended by its container",
    "kill -9 $$",
    { message: "The database client was stopped before it answered. Look at the data before you try again." },
  ],
  ["prints too much", "head -c 3000000 /dev/zero", { message: expect.stringMatching(/^The result is too large/) }],
])("a client that %s is told alone and as either of two", async (_case, script, failure) => {
  // The failing client gets more input than a pipe holds, so its writer may meet a closed pipe.
  // That must not count as a failure: the pipeline's status is that of the client, its last
  // command.
  const [bad, good] = [sh(script, "x".repeat(200_000)), sh("cat", "ok")];
  const runs = [shell.exec(bad, LIMITS), shell.execBoth([bad, good], LIMITS), shell.execBoth([good, bad], LIMITS)];
  const ends = await Promise.allSettled(runs);
  for (const end of ends)
    expect(end).toMatchObject(failure ? { status: "rejected", reason: failure } : { status: "fulfilled" });
});

// 1 ms is rounded up to `timeout 1s`, which exits with 124 long before the grace time for Docker
// is over.
test("a client that takes too long is ended", async () => {
  await expect(shell.exec(sh("sleep 60"), { timeoutMs: 1 })).rejects.toThrow(
    "The query took too long and was cancelled.",
  );
});
