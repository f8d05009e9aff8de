/*
 * Drives ShellService against real containers: shells are opened, typed into and read as a window
 * would, and the processes in the container are checked with ps. withContainer builds the service
 * with the limits that a test needs, and show reads a terminal in the background while the test
 * polls what has arrived. Output comes at its own pace, so the tests poll for a state and do not
 * expect it at once.
 */
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { WorkspaceContainers } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { temporaryDatabase } from "#test/database.ts";
import { testDocker } from "#test/docker.ts";
import { describeWith } from "#test/machine.ts";
import { PATIENCE_MS } from "#test/patience.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import { Sandboxes } from "../../storage/sandboxes.ts";
import { ShellService } from "./shell-service.ts";

const size = { cols: 80, rows: 24 };

/**
 * Limits given here replace single defaults of the service, so a test can make a wait short or a
 * buffer small.
 */
async function withContainer(limits: ConstructorParameters<typeof ShellService>[0]["limits"] = {}) {
  const database = await temporaryDatabase();
  const [id] = addWorkspaces(database, 1);
  const hostPath = join(await temporaryFolder(), "workspace");
  await mkdir(hostPath);
  const { docker, installationId, runner } = testDocker();
  const store = new Sandboxes(database);
  const log = vi.fn();
  const containers = new WorkspaceContainers({ docker: runner, installationId, image: L0_BASE_IMAGE, store, log });
  const workspace = { id: id!, hostPath };
  const { container } = await containers.ensure(workspace);
  const onClosed = vi.fn();
  const terminals = new ShellService({
    ensure: (asked) => containers.ensure(asked),
    installationId,
    log,
    onClosed,
    limits,
  });
  // Also after a failed test, the shells that are still open are closed.
  onTestFinished(() => terminals.end());
  const open = (threadId = "thread") => terminals.open({ threadId, workspace, ...size });
  const running = () => docker("exec", container, "ps", "-eo", "args");
  return { containers, docker, installationId, log, onClosed, open, running, terminals, workspace, container };
}

/** Shows a terminal as a window does, and gives what it showed. */
function show(terminals: ShellService, sessionId: string, { acknowledge = true } = {}) {
  // The exit stays undefined until the terminal reports one; null is an exit whose code could not
  // be learned.
  const shown = { text: "", bytes: 0, exit: undefined as number | null | undefined, failure: "" };
  const leave = new AbortController();
  const read = async () => {
    for await (const item of terminals.output(sessionId, leave.signal)) {
      if (item.type === "exit") shown.exit = item.code;
      else {
        const bytes = Buffer.from(item.data, "base64");
        shown.bytes += bytes.length;
        // Latin-1 gives one character per byte, so a character cut between two items does no harm
        // and lengths can be compared with byte counts. Only the last 2,000,000 are kept.
        shown.text = (shown.text + bytes.toString("latin1")).slice(-2_000_000);
        if (acknowledge) terminals.acknowledge(sessionId, bytes.length);
      }
    }
  };
  // A refusal is kept as text, so done never rejects and a test can await it in either case.
  const done = read().catch((error) => {
    shown.failure = `${error.kind}: ${error.message}`;
  });
  // Object.assign returns the same object that read goes on changing. A copy would stay at its
  // first values, and polling it would never end.
  return Object.assign(shown, { leave: () => leave.abort(), done });
}

describeWith("a Docker engine", "a terminal", () => {
  test("is the person's shell in the copy, until it exits", async () => {
    const { onClosed, open, terminals } = await withContainer();
    const { sessionId } = await open();
    const shown = show(terminals, sessionId);
    await terminals.resize(sessionId, 101, 33);
    // stty prints rows before columns, so 101 columns and 33 rows come back as "33 101".
    terminals.write(sessionId, "pwd; stty size; echo $TERM $0\r");
    await expect.poll(() => shown.text).toMatch(/\/workspace\r\n33 101\r\nxterm-256color -?zsh/);
    // The second reader fails before it takes anything over, so the first one goes on and sees the
    // exit below.
    const second = show(terminals, sessionId);
    await second.done;
    expect(second.failure).toBe("invalid: This terminal is already open in a window.");
    terminals.write(sessionId, "exit 7\r");
    await shown.done;
    expect(shown.exit).toBe(7);
    expect(onClosed).toHaveBeenCalledExactlyOnceWith("thread");
    expect(() => terminals.write(sessionId, "ls\r")).toThrow("This terminal has ended.");
  });

  test("is at work while a program runs in it, and not while its shell waits", async () => {
    const { open, terminals } = await withContainer();
    const { sessionId } = await open();
    const shown = show(terminals, sessionId);
    // The terminal echoes what is typed. The quotes inside the word keep that echo from matching,
    // so "ready" can only come from the command that ran. The sleep is in the background, and the
    // shell keeps the terminal.
    terminals.write(sessionId, "sleep 4321 & echo rea''dy\r");
    await expect.poll(() => shown.text).toContain("ready");
    await expect.poll(() => terminals.isAtWork("thread")).toBe(false);
    terminals.write(sessionId, "cat\r");
    await expect.poll(() => terminals.isAtWork("thread")).toBe(true);
    expect(await terminals.isAtWork("other")).toBe(false);
  });

  test("leaves every key to what runs in it", async () => {
    const { open, terminals } = await withContainer();
    const { sessionId } = await open();
    const shown = show(terminals, sessionId);
    terminals.write(sessionId, "stty raw -echo; echo rea''dy; head -c 3 | od -An -tx1\r");
    await expect.poll(() => shown.text).toContain("ready");
    // Control+P, Control+Q, Control+P: Docker's default keys for leaving a container. In raw mode
    // they must arrive as the bytes 10 11 10.
    terminals.write(sessionId, "\u0010\u0011\u0010");
    await expect.poll(() => shown.text).toContain("10 11 10");
  });

  test("loses no byte of three that write at once", async () => {
    const { open, terminals } = await withContainer();
    const sessions = await Promise.all([open(), open(), open()]);
    const lines = 400_000;
    const windows = sessions.map(({ sessionId }) => {
      // Without onlcr the terminal leaves each line feed as it is, so the output can be compared
      // with plain lines.
      terminals.write(sessionId, `stty -echo -onlcr; clear; printf 'begin'; seq ${lines}; printf 'end'; exit\r`);
      return show(terminals, sessionId);
    });
    await Promise.all(windows.map(({ done }) => done));
    const written = Array.from({ length: lines }, (_, line) => `${line + 1}\n`).join("");
    // The numbers make up about 2.7 million bytes, more than show keeps. The last 1,900,000 and
    // "end" fit into its 2,000,000 characters, so a byte lost in that stretch shows.
    for (const { text } of windows) expect(text.endsWith(`${written.slice(-1_900_000)}end`)).toBe(true);
  });

  test("waits for a window that does not keep up", async () => {
    const { open, running, terminals } = await withContainer({ flowBytes: 100_000, bufferBytes: 200_000 });
    const { sessionId } = await open();
    const shown = show(terminals, sessionId, { acknowledge: false });
    terminals.write(sessionId, "head -c 20000000 /dev/zero | tr '\\0' x; echo; echo finished\r");
    await expect.poll(() => shown.bytes).toBeGreaterThan(100_000);
    // Nothing is acknowledged, so the output stops between the two limits, and head still runs
    // because its pipe is no longer emptied.
    expect(running()).toContain("head -c 20000000");
    expect(shown.bytes).toBeLessThan(200_000);
  });

  test("ends what it left running, also when no window came for it", async () => {
    const { open, running, terminals } = await withContainer({ attachMs: 3_000 });
    const { sessionId } = await open();
    const shown = show(terminals, sessionId);
    // nohup makes the first sleep ignore the hangup and disown takes it off the shell's list, so
    // it goes only with the kill after the grace.
    terminals.write(sessionId, "nohup sleep 4321 & disown; sleep 5432\r");
    await expect.poll(running).toContain("sleep 5432");
    shown.leave();
    await expect.poll(running).not.toMatch(/sleep (4321|5432)/);

    const unseen = await open();
    await expect.poll(() => terminals.countForThread("thread")).toBe(0);
    // Reading a terminal that was closed for want of a window fails at once, and show turns that
    // into a finished promise.
    await show(terminals, unseen.sessionId).done;
    await expect.poll(running).not.toContain("zsh");
  });

  test("has nothing left to end when its container has stopped", async () => {
    const { container, docker, log, open, terminals } = await withContainer();
    await open();
    // No new command can start in a stopped container. The service has to see that its processes
    // went with it, and log no failure.
    docker("stop", "-t", "0", container);
    await terminals.end(PATIENCE_MS);
    expect(log).not.toHaveBeenCalled();
  });

  test("is refused with the reason", async () => {
    const { containers, docker, installationId, open, terminals, workspace } = await withContainer({ total: 4 });
    // All four ask before any shell has started, so the fourth is refused only because terminals
    // being opened count too.
    const opened = await Promise.allSettled([open(), open(), open(), open()]);
    expect(opened.filter(({ status }) => status === "rejected")).toMatchObject([
      { reason: { message: "This thread already has 3 terminals open. Close one first." } },
    ]);
    await open("other");
    await expect(open("third")).rejects.toThrow("Tarnwick allows 4 terminals at once. Close one first.");
    await terminals.end();
    await expect(open()).rejects.toThrow("Tarnwick is closing.");

    const { container, endpoint } = await containers.ensure(workspace);
    // Each call builds a fresh service in which one thing is wrong. Its ensure returns a fixed
    // answer and starts nothing, so the container stopped below stays stopped.
    const refused = (options: object) =>
      new ShellService({
        ensure: async () => ({ container, endpoint }),
        installationId,
        log: () => {},
        ...options,
      }).open({ threadId: "thread", workspace, ...size });
    await expect(refused({ installationId: "other" })).rejects.toThrow("not this thread’s sandbox");
    await expect(refused({ ensure: async () => ({ container, endpoint: "npipe://x" }) })).rejects.toThrow(
      "unix socket",
    );
    await expect(refused({ ensure: async () => ({ container, endpoint: "unix:///nowhere.sock" }) })).rejects.toThrow(
      /^Docker did not answer the terminal request \(.*ENOENT.*\)\.$/,
    );
    docker("stop", "-t", "0", container);
    await expect(refused({})).rejects.toThrow("The sandbox is not running.");
  });
});
