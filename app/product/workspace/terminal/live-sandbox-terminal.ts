import { computed, nextTick, onScopeDispose, type Ref, ref, shallowRef } from "vue";
import type { TerminalExit } from "../../shell/services/terminal/terminal-client.ts";
import { createTerminalEmulator, type TerminalEmulator, type TerminalSize } from "./terminal-emulator.ts";

const DOT_MS = 700;

/** A shell's session as the terminal uses it. */
export type TerminalConnection = {
  /** Where the sandbox runs. */
  location?: string;
  write(text: string): void;
  resize(cols: number, rows: number): void;
  close(): Promise<void>;
  /** The listener's promise tells when the output was drawn. */
  onData(listener: (output: Uint8Array) => unknown): () => void;
  onExit(listener: (exit: TerminalExit) => void): () => void;
};

export type LiveSandboxTerminalOptions = {
  /** The element that holds the terminal. */
  el: Readonly<Ref<HTMLElement | null>>;
  connect(start: TerminalSize & { signal: AbortSignal }): Promise<TerminalConnection>;
  createEmulator?: (element: HTMLElement) => Promise<TerminalEmulator>;
};

/** Half-light letters would be too pale to read: this is the quiet ink. */
const dim = (text: string) => `\u001b[90m${text}\u001b[0m`;
const red = (text: string) => `\u001b[31m${text}\u001b[0m`;
const yellow = (text: string) => `\u001b[33m${text}\u001b[0m`;

/** In lines that a narrow terminal does not break. */
const ABOUT_COPY = ["This copy has no Git history.", "Commit its work in Changes."];

/** One start of the terminal, with all that has to end with it. */
type Attempt = { ends: (() => void)[]; emulator?: TerminalEmulator; connection?: TerminalConnection };

/** An interactive shell in a thread's sandbox. Starts and closes may overlap: the latest holds. */
export function useLiveSandboxTerminal({
  el,
  connect,
  createEmulator = createTerminalEmulator,
}: LiveSandboxTerminalOptions) {
  const open = ref(false);
  const busy = ref(false);
  const location = ref<string | null>(null);
  const error = ref<string | null>(null);
  const ended = shallowRef<TerminalExit | null>(null);
  const typed = ref(false);
  let current: Attempt | null = null;
  let closing: Promise<void> | undefined;
  let gone = false;

  /** `takesKeys`: the person has asked for the shell, and did not only come to where it stands. */
  async function start({ takesKeys = true } = {}): Promise<void> {
    if (busy.value || gone) return;
    tearDown();
    const attempt: Attempt = { ends: [] };
    current = attempt;
    const isCurrent = () => current === attempt;
    busy.value = true;
    open.value = true;
    error.value = null;
    ended.value = null;
    typed.value = false;
    let stopDots = () => {};
    try {
      await nextTick();
      if (!isCurrent() || !el.value) return;
      const emulator = await createEmulator(el.value);
      if (!isCurrent()) return emulator.dispose();
      attempt.emulator = emulator;
      attempt.ends.push(() => emulator.dispose());
      const pending = showEmulator(attempt, emulator, el.value);
      if (takesKeys) emulator.focus();
      stopDots = showWaiting(attempt, emulator);

      await closing;
      if (!isCurrent()) return;
      const abort = new AbortController();
      attempt.ends.push(() => abort.abort());
      const connection = await connect({ cols: emulator.cols, rows: emulator.rows, signal: abort.signal });
      if (!isCurrent()) return void connection.close();
      attempt.connection = connection;
      connection.resize(emulator.cols, emulator.rows);
      location.value = connection.location ?? null;
      const place = connection.location ? `${connection.location} sandbox` : "sandbox";
      emulator.write(
        `\r\n${dim(`Connected to the live ${place}. Starting shell…`)}\r\n${ABOUT_COPY.map(dim).join("\r\n")}\r\n`,
      );
      follow(attempt, emulator, connection, stopDots);
      if (pending.length > 0) connection.write(pending.splice(0).join(""));
    } catch (failure) {
      if (!isCurrent()) return;
      const message = failure instanceof Error ? failure.message : String(failure);
      error.value = message;
      stopDots();
      attempt.emulator?.write(`\r\n${red("Could not open the shell:")} ${message}\r\n`);
    } finally {
      if (isCurrent()) busy.value = false;
    }
  }

  /** Gives what is typed before there is a shell. */
  function showEmulator(attempt: Attempt, emulator: TerminalEmulator, element: HTMLElement): string[] {
    const pending: string[] = [];
    emulator.onInput((text) => {
      typed.value = true;
      if (attempt.connection) attempt.connection.write(text);
      else pending.push(text);
    });
    emulator.onResize(({ cols, rows }) => attempt.connection?.resize(cols, rows));
    const observer = new ResizeObserver(refit);
    observer.observe(element);
    attempt.ends.push(() => observer.disconnect());
    refit();
    return pending;
  }

  /** Dots that tell of the time, until the shell says something itself. */
  function showWaiting(attempt: Attempt, emulator: TerminalEmulator): () => void {
    emulator.write(dim("Connecting to the live sandbox…"));
    const timer = setInterval(() => emulator.write(dim(".")), DOT_MS);
    const stop = () => clearInterval(timer);
    attempt.ends.push(stop);
    return stop;
  }

  function follow(
    attempt: Attempt,
    emulator: TerminalEmulator,
    connection: TerminalConnection,
    stopDots: () => void,
  ): void {
    let hasOutput = false;
    const stopData = connection.onData((output) => {
      if (!hasOutput) {
        hasOutput = true;
        stopDots();
        emulator.write("\r\n");
      }
      return new Promise<void>((resolve) => emulator.write(output, resolve));
    });
    attempt.ends.push(stopData);
    const stopExit = connection.onExit((exit) => {
      stopDots();
      ended.value = exit;
      if (exit.reason) {
        error.value = exit.reason;
        emulator.write(`\r\n${red("Shell stream failed:")} ${exit.reason}\r\n`);
      } else {
        const code = exit.code === null ? "" : ` (code ${exit.code})`;
        emulator.write(`\r\n${yellow(`[shell exited${code}]`)}\r\n`);
      }
    });
    attempt.ends.push(stopExit);
  }

  /** Ends the present start with all that it made. Gives the session that it had. */
  function tearDown(): TerminalConnection | undefined {
    const attempt = current;
    current = null;
    busy.value = false;
    for (const end of attempt?.ends.reverse() ?? []) end();
    return attempt?.connection;
  }

  async function close(): Promise<void> {
    const connection = tearDown();
    open.value = false;
    ended.value = null;
    if (!connection) return closing;
    const ending = connection.close().catch(() => {});
    closing = ending;
    await ending;
    if (closing === ending) closing = undefined;
  }

  async function restart(): Promise<void> {
    await close();
    await start();
  }

  function refit(): void {
    try {
      current?.emulator?.fit();
    } catch {} // It keeps its size.
  }

  onScopeDispose(() => {
    gone = true;
    void tearDown()
      ?.close()
      .catch(() => {});
  });

  const focus = () => current?.emulator?.focus();

  /** Follows the window from light to dark and back. */
  const recolour = () => current?.emulator?.recolour();

  /** The person works in the shell. One that came up by itself, and in which nothing was typed, can be had again. */
  const inUse = computed(() => open.value && typed.value && !ended.value && !error.value);

  return { open, busy, location, error, ended, inUse, start, close, restart, refit, focus, recolour };
}
