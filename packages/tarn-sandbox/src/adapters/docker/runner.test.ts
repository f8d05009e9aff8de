/*
 * Exercises the Docker runner without Docker, by giving it a small shell script as its program.
 * Each test passes shell text as the first argument and checks what comes back: the answer, its
 * limits, or the error. The later tests are about endings, by time, by signal or by draining the
 * runner, and about processes that resist them.
 */
import { chmod, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { findDockerBinary } from "./docker-program.ts";
import { checked, dockerCommand } from "./runner.ts";

/** A runner over a program that does what its first argument says. */
async function shell() {
  // The text is evaluated inside the script, so it can reach the other arguments as $2 and so on.
  const program = join(await temporaryFolder(), "docker");
  await writeFile(program, '#!/bin/sh\neval "$1"\n');
  await chmod(program, 0o755);
  return dockerCommand(program, { HOME: "/home/ada", SECRET: "x", DOCKER_CONFIG: "/c" });
}

test("a command gets a small environment and its input, and its exit code is an answer", async () => {
  const docker = await shell();
  const { stdout } = await docker(['echo "$HOME $SECRET $DOCKER_CONFIG"; cat'], { input: "in" });
  expect(stdout).toBe("/home/ada  /c\nin");
  // Each "é" takes two bytes, so 200,000 bytes go in and come out. A character split between two
  // chunks and decoded badly would change the length.
  expect((await docker(["cat $2", "/dev/stdin"], { input: "é".repeat(100_000) })).stdout).toHaveLength(100_000);
  expect(await docker(["echo bad >&2; exit 3"])).toEqual({ code: 3, stdout: "", stderr: "bad\n", truncated: false });
  await expect(checked(docker, ["echo bad >&2; exit 3"])).rejects.toThrow(/^bad$/);
});

test("what an answer has no room for is dropped, told of, and still followed line by line", async () => {
  const docker = await shell();
  const lines: string[] = [];
  const command = ["printf 'one\\n\\n'; printf 'zwölf'"];
  const options = {
    maxBytes: 4,
    // An error thrown here must neither fail the command nor keep later lines from coming. The
    // four bytes have room for "one" and its newline; "zwölf" is still reported, though it lies
    // beyond them and has no newline, while the empty line is left out.
    onLine(line: string) {
      lines.push(line);
      throw new Error("gone");
    },
  };
  expect(await docker(command, options)).toMatchObject({ code: 0, stdout: "one\n", truncated: true });
  expect(lines).toEqual(["one", "zwölf"]);
  await expect(checked(docker, command, { maxBytes: 4 })).rejects.toThrow("one");
});

test("a command ends with its time or its signal", async () => {
  const docker = await shell();
  // The message of the timeout names the command but leaves out the address in the middle.
  const sleep = ["exec sleep 60", "unix:///secret", "ps"];
  await expect(docker(sleep, { timeoutMs: 50 })).rejects.toThrow("Docker did not answer in time (exec sleep 60 ps).");
  const stop = new AbortController();
  const stopped = docker(sleep, { signal: stop.signal });
  stop.abort(new Error("No longer needed."));
  await expect(stopped).rejects.toThrow("No longer needed.");
  expect(docker.inFlight).toBe(0);
});

test("a command that was ended is over, whoever else holds its outputs", async () => {
  const docker = await shell();
  // It ends when nobody reads what it writes.
  const other = "while echo held >&2; do sleep 0.1; done &";
  // In the second round the program has already exited, but its background loop still holds the
  // error output open. The abort has to settle the call all the same.
  for (const itself of ["exec sleep 60", "exit 0"]) {
    const stop = new AbortController();
    const onLine = () => stop.abort(new Error("No longer needed."));
    const ended = docker([`${other} ${itself}`], { timeoutMs: null, signal: stop.signal, onLine });
    await expect(ended).rejects.toThrow("No longer needed.");
  }

  const { promise: isHeld, resolve: onLine } = Promise.withResolvers<unknown>();
  const drained = docker([`${other} exec sleep 60`], { timeoutMs: null, onLine });
  // The expectation is attached before the drain, so the rejection finds a handler when it comes.
  const end = expect(drained).rejects.toThrow("The Docker command stopped before it answered.");
  await isHeld;
  await docker.drain(0, 50);
  await end;
});

test("a drained runner takes nothing more, and ends what ignores it", async () => {
  const docker = await shell();
  // The shell ignores TERM, so asking politely is not enough and it counts as stopped, not
  // finished.
  const stubborn = docker(["trap '' TERM; echo ready; while :; do sleep 0.1; done"], { timeoutMs: null });
  const end = expect(stubborn).rejects.toThrow("The Docker command stopped before it answered.");
  expect(await docker.drain(10, 50)).toEqual({ finished: 0, stopped: 1 });
  await end;
  await expect(docker(["ps"])).rejects.toThrow("The host is closing; Docker was not asked (ps).");
});

test("the named program is used, whether it is there or not", async () => {
  expect(findDockerBinary({ TARN_DOCKER_BIN: "/nowhere" }, () => false)).toBe("/nowhere");
  expect(findDockerBinary({ HOME: "/home/ada" }, (path) => path.includes("orbstack"))).toMatch("/home/ada/.orbstack/");
  // A missing program shows up when a command is run, as a rejected promise, and not when the
  // runner is made.
  await expect(dockerCommand("/nowhere", {})(["ps"])).rejects.toThrow("ENOENT");
});
