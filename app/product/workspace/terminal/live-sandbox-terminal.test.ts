import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { effectScope, shallowRef } from "vue";
import type { TerminalExit } from "../../shell/services/terminal/terminal-client.ts";
import { type TerminalConnection, useLiveSandboxTerminal } from "./live-sandbox-terminal.ts";
import type { TerminalEmulator } from "./terminal-emulator.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
});
afterEach(() => void vi.useRealTimers());

const settle = () => vi.advanceTimersByTimeAsync(0);

function fakeEmulator() {
  let type = (_text: string) => {};
  const shown: string[] = [];
  const emulator: TerminalEmulator = {
    cols: 80,
    rows: 24,
    write(text, drawn) {
      shown.push(typeof text === "string" ? text : new TextDecoder().decode(text));
      drawn?.();
    },
    onInput: (listener) => {
      type = listener;
    },
    onResize: () => {},
    fit: () => {},
    focus: () => {},
    recolour: () => {},
    dispose: vi.fn(),
  };
  const text = () => shown.join("").replace(/\u001b\[\d+m/g, "");
  return { emulator, text, type: (keys: string) => type(keys) };
}

function fakeConnection() {
  let print = (_output: Uint8Array): unknown => null;
  let exit = (_exit: TerminalExit) => {};
  const closed = Promise.withResolvers<void>();
  const connection = {
    location: "Docker",
    write: vi.fn(),
    resize: vi.fn(),
    close: vi.fn(() => closed.promise),
    onData(listener) {
      print = listener;
      return () => {};
    },
    onExit(listener) {
      exit = listener;
      return () => {};
    },
  } satisfies TerminalConnection;
  return {
    connection,
    closed: closed.resolve,
    print: (text: string) => print(new TextEncoder().encode(text)),
    exit: (how: TerminalExit) => exit(how),
  };
}

/** A terminal whose connections the test hands out. */
function liveTerminal() {
  const emulators: ReturnType<typeof fakeEmulator>[] = [];
  const asked: { answer: PromiseWithResolvers<TerminalConnection>; signal: AbortSignal }[] = [];
  const scope = effectScope();
  onTestFinished(() => scope.stop());
  const terminal = scope.run(() =>
    useLiveSandboxTerminal({
      el: shallowRef({} as HTMLElement),
      connect({ signal }) {
        const answer = Promise.withResolvers<TerminalConnection>();
        asked.push({ answer, signal });
        return answer.promise;
      },
      async createEmulator() {
        emulators.push(fakeEmulator());
        return emulators.at(-1)!.emulator;
      },
    }),
  )!;
  return { terminal, emulators, asked, scope };
}

test("keys typed while it connects reach the shell, and dots tell that it takes time", async () => {
  const { asked, emulators, terminal } = liveTerminal();
  void terminal.start();
  await settle();
  emulators[0]!.type("l");
  emulators[0]!.type("s\r");
  await vi.advanceTimersByTimeAsync(1_500);
  const shell = fakeConnection();
  asked[0]!.answer.resolve(shell.connection);
  await settle();
  expect(shell.connection.write.mock.calls).toEqual([["ls\r"]]);
  await vi.advanceTimersByTimeAsync(700);
  shell.print("shoes.txt");
  await vi.advanceTimersByTimeAsync(5_000);
  shell.exit({ code: 0 });
  expect(emulators[0]!.text()).toBe(
    [
      "Connecting to the live sandbox…..",
      "Connected to the live Docker sandbox. Starting shell…",
      "This copy has no Git history.",
      "Commit its work in Changes.",
      ".",
      "shoes.txt",
      "[shell exited (code 0)]",
      "",
    ].join("\r\n"),
  );
  expect([terminal.busy.value, terminal.ended.value, terminal.error.value]).toEqual([false, { code: 0 }, null]);
});

test("a shell is in use from the first key until it ends, and again after the next one's first key", async () => {
  const { asked, emulators, terminal } = liveTerminal();
  const uses: boolean[] = [];
  const look = () => uses.push(terminal.inUse.value);
  for (const index of [0, 1]) {
    void terminal.restart();
    await settle();
    const shell = fakeConnection();
    shell.closed();
    asked[index]!.answer.resolve(shell.connection);
    await settle();
    look();
    emulators[index]!.type("l");
    look();
    shell.exit({ code: 0 });
    emulators[index]!.type("s");
    look();
  }
  expect(uses).toEqual([false, true, false, false, true, false]);
});

test("a shell that comes after the close is closed at once", async () => {
  const { asked, emulators, terminal } = liveTerminal();
  void terminal.start();
  await settle();
  await terminal.close();
  expect(asked[0]!.signal.aborted).toBe(true);
  expect(emulators[0]!.emulator.dispose).toHaveBeenCalled();
  const late = fakeConnection();
  asked[0]!.answer.resolve(late.connection);
  await settle();
  expect(late.connection.close).toHaveBeenCalled();
  expect(terminal.open.value).toBe(false);
});

test("a new start waits until the last session has ended", async () => {
  const { asked, scope, terminal } = liveTerminal();
  void terminal.start();
  await settle();
  const first = fakeConnection();
  asked[0]!.answer.resolve(first.connection);
  await settle();
  void terminal.restart();
  await settle();
  expect(asked).toHaveLength(1);
  first.closed();
  await settle();
  expect(asked).toHaveLength(2);

  scope.stop();
  const late = fakeConnection();
  asked[1]!.answer.resolve(late.connection);
  await settle();
  expect(late.connection.close).toHaveBeenCalled();
});

test("what keeps the shell from opening, or cuts it off, stands in the terminal", async () => {
  const { asked, emulators, terminal } = liveTerminal();
  void terminal.start();
  await settle();
  asked[0]!.answer.reject(new Error("Docker is not running."));
  await settle();
  expect(emulators[0]!.text()).toMatch(/\r\nCould not open the shell: Docker is not running\.\r\n$/);
  expect(terminal.error.value).toBe("Docker is not running.");

  void terminal.restart();
  await settle();
  const shell = fakeConnection();
  asked[1]!.answer.resolve(shell.connection);
  await settle();
  shell.exit({ code: null, reason: "The local controller restarted." });
  expect(emulators[1]!.text()).toMatch(/\r\nShell stream failed: The local controller restarted\.\r\n$/);
});
