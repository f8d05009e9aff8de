/*
 * Forks real processes to check the link between main and a controller from both ends. They run a
 * small script, written to a temporary folder, that gets its link from `parentChannel` and echoes
 * what it is sent. Some tests start it through `ControllerProcess`, others with a bare `fork` to
 * send what that class would not or to imitate the desktop shell. The script first reports that it
 * is ready, so each test has to take that message before it reads an answer.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { ControllerProcess } from "./loopback/controller-process.ts";
import { createChannel } from "./loopback/ports.ts";

const folder = mkdtempSync(join(tmpdir(), "tarn-child-"));
afterAll(() => rmSync(folder, { recursive: true }));

/** Echoes what it hears, and listens late, so that early messages must have been held. */
const entry = join(folder, "controller.ts");
// The script lies outside the source tree, so it imports `child.ts` by its full path. A message
// with `port` makes it answer on the port that came along, one with `fail` makes it post a
// function, which can't be cloned, and the rest come back unchanged.
writeFileSync(
  entry,
  `import { parentChannel } from ${JSON.stringify(join(import.meta.dirname, "child.ts"))};
const parent = parentChannel();
parent.post({ ready: true, title: process.title });
setTimeout(() => parent.onMessage((message, [port]) => {
  if (message.port) {
    port.onMessage((said) => said === "die" ? process.kill(process.pid, "SIGKILL") : port.post({ heard: said }));
    port.onClose(() => parent.post("port closed"));
    port.start();
  } else if (message.fail) {
    try { parent.post({ run() {} }); } catch (error) { parent.post(error.message); }
  } else parent.post(message);
}), 50);`,
);
const start = () => new ControllerProcess({ entry, args: [], env: process.env, name: "Test controller" });

/** The child's messages, one after the other. */
function messagesOf(child: { onMessage(listener: (message: unknown) => void): void }) {
  // Messages that come before anyone asks wait here. Only one call may wait at a time, since a
  // second would replace the `wake` of the first.
  const arrived: unknown[] = [];
  let wake = () => {};
  child.onMessage((message) => {
    arrived.push(message);
    wake();
  });
  return async () => {
    while (arrived.length === 0) await new Promise<void>((resolve) => (wake = resolve));
    return arrived.shift();
  };
}

test("values and ports reach a forked controller, and its death ends its ports", async () => {
  const child = start();
  const exited = new Promise((resolve) => child.onExit(resolve));
  const next = messagesOf(child);
  // JSON would turn the date into a string and lose the undefined property. The strict comparison
  // below notices both.
  const value = { at: new Date(3), bytes: new Uint8Array([1]), missing: undefined };
  child.post(value);
  expect(await next()).toEqual({ ready: true, title: "Test controller" });
  expect(await next()).toStrictEqual(value);
  child.post({ fail: true });
  expect(await next()).toContain("could not be cloned");

  const open = () => {
    const [near, far] = createChannel();
    const heard = messagesOf(near);
    const closed = new Promise<void>((resolve) => near.onClose(resolve));
    // The listeners are in place before the port starts, so no message or close can slip past
    // them.
    near.start();
    child.post({ port: true }, [far]);
    return { near, heard, closed };
  };
  const first = open();
  first.near.post(new Date(4));
  expect(await first.heard()).toEqual({ heard: new Date(4) });
  first.near.close();
  expect(await next()).toBe("port closed");

  const second = open();
  // The script kills itself with SIGKILL and can't say goodbye, so the near port must learn of the
  // death in another way. A process ended by a signal has no exit code, hence the null.
  second.near.post("die");
  await second.closed;
  expect(await exited).toBe(null);
  // A port for a process that is gone ends at once, and nothing is raised.
  await open().closed;
});

/** A value of that many levels. */
function nested(levels: number): unknown {
  // Two levels, for example, give `{ value: { value: 1 } }`.
  let value: unknown = 1;
  for (let level = 0; level < levels; level++) value = { value };
  return value;
}

test("a controller outlives what it cannot read, whoever sends it", async () => {
  // A bare fork sends these values just as they are, without the depth check that
  // `ControllerProcess` makes.
  const bare = fork(entry, { serialization: "advanced" });
  const next = messagesOf({ onMessage: (listener) => void bare.on("message", listener) });
  await next();
  // The pairs become Maps, in which `__proto__` is a key like any other. In an object literal it
  // would set the prototype.
  const frames: [string, unknown][][] = [
    [["message", {}]],
    [
      ["message", {}],
      ["ports", 5],
    ],
    [
      ["message", {}],
      ["ports", [{}]],
    ],
    [
      ["port", "__proto__"],
      ["closed", true],
    ],
    [["__proto__", { ports: 1 }]],
  ];
  for (const frame of frames) bare.send(new Map(frame) as object);
  bare.send({ unreadable: nested(2_500) });
  const asking = setInterval(() => bare.send({ still: "there" }), 20);
  // This must be the very next message, so an echo of anything sent before would fail the test.
  expect(await next()).toEqual({ still: "there" });
  clearInterval(asking);
  bare.kill();

  const child = start();
  // The sender itself throws at 1,001 levels, while 1,000 still make the trip there and back.
  expect(() => child.post(nested(1_001))).toThrow("nested too deeply");
  child.post(nested(1_000));
  const heard = messagesOf(child);
  await heard();
  expect(JSON.stringify(await heard())).toBe(JSON.stringify(nested(1_000)));
  child.kill();
});

test("the terminal's signals leave a controller of the desktop shell to main", async () => {
  const shellEntry = join(folder, "shell-controller.ts");
  // `parentPort` must exist before the entry runs, because the entry asks for its channel at once.
  // A static import would be run ahead of the assignment, so the import is dynamic.
  writeFileSync(
    shellEntry,
    `process.parentPort = {
  postMessage: (message) => process.send(message),
  on: (event, listener) => process.on(event, (data) => listener({ data, ports: [] })),
};
await import(${JSON.stringify(entry)});`,
  );
  const child = fork(shellEntry, { serialization: "advanced" });
  const exit = once(child, "exit");
  const next = messagesOf({ onMessage: (listener) => void child.on("message", listener) });
  await next();
  // The signal handlers are set before the ready message is posted, so by now they are in place.
  for (const signal of ["SIGINT", "SIGHUP"] as const) child.kill(signal);
  // With a callback, a failed send is reported there and raises no error event on the child.
  child.send("still there", () => {});
  // If a signal had ended the child, its exit would win the race and fail the test at once.
  expect(await Promise.race([next(), exit])).toBe("still there");
  child.disconnect();
  expect(await exit).toEqual([0, null]);
});

test("a bare fork speaks to the controller in plain messages, and the controller ends with its parent", async () => {
  // This process has no `parentPort` but does have `process.send`, so `parentChannel` takes its
  // fork branch.
  const child = fork(entry, { serialization: "advanced" });
  const next = messagesOf({ onMessage: (listener) => void child.on("message", listener) });
  await next();
  child.send({ id: 1, request: { type: "close" } });
  expect(await next()).toEqual({ id: 1, request: { type: "close" } });
  // Listening starts before the disconnect, so the exit can't be missed.
  const exit = once(child, "exit");
  child.disconnect();
  expect((await exit)[0]).toBe(0);
});
