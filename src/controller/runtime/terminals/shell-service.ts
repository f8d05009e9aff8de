/*
 * Opens login shells in the containers of threads through Docker's exec API, and passes their
 * output, input and size between a window and the shell. open checks the limits and that the
 * container is the thread's own, then starts and attaches the shell and enters it in the map of
 * terminals under a new session id. The other calls find it there by that id, which also names the
 * file in the container where the shell noted its process. Every ending goes through close, which
 * takes the entry out and sends a second command into the container to end what still runs.
 */
import { randomUUID } from "node:crypto";
import type { Duplex } from "node:stream";
import { z } from "zod";
import type { TerminalItem } from "#ipc/streams.ts";
import {
  TERMINAL_INPUT_FULL,
  TERMINAL_MAX_COLS,
  TERMINAL_MAX_ROWS,
  TERMINAL_MIN_COLS,
  TERMINAL_MIN_ROWS,
} from "#ipc/terminal.ts";
import type { Log } from "#lib/log.ts";
import { EngineApi, engineFailure } from "#sandbox/adapters/docker/engine-api.ts";
import { LABEL_INSTALLATION, LABEL_WORKSPACE } from "#sandbox/adapters/docker/names.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { Refusal } from "#shared/refusal.ts";
import { inTime } from "#shared/waiting.ts";
import { ProducerError } from "../../streams/stream-host.ts";
import { atWorkCommand, endCommand, shellCommand } from "./shell-scripts.ts";
import { TerminalSession } from "./terminal-session.ts";

const SHELL_DEFAULTS = {
  perThread: 3,
  total: 8,
  bufferBytes: 1024 * 1024,
  flowBytes: 1024 * 1024,
  attachMs: 30_000,
  killGraceSeconds: 1,
};
const DRAIN_MS = 1_500;
const EXIT_CODE_MS = 2_000;
const MAX_REASON = 200;
/** Nobody types these. Docker's own keys would hold back each Control+P, and with Control+Q end the shell. */
const DETACH_KEYS = "ctrl-^,ctrl-@,ctrl-^,ctrl-@";
const HAS_ENDED = "This terminal has ended.";

/** Why there is no terminal, or why one does not take what it is given. */
export class ShellUnavailable extends Refusal {}

type Size = { cols: number; rows: number };
type CopiedWorkspace = { id: string; hostPath: string };
/** The container of a terminal, where its daemon listens. */
type Target = { api: EngineApi; container: string };
/**
 * The timer is also the mark that no reader has come yet: output clears it and sets it to
 * undefined, and a second reader is refused by that.
 */
type Terminal = { session: TerminalSession; target: Target; execId: string; attachTimer: NodeJS.Timeout | undefined };

type ShellServiceOptions = {
  /** Makes sure that the workspace's container runs. */
  ensure(workspace: CopiedWorkspace): Promise<{ container: string; endpoint: string }>;
  installationId: string;
  log: Log;
  /**
   * Called once the terminal is out of the map, so countForThread no longer includes it.
   */
  onClosed?(threadId: string): void;
  limits?: Partial<typeof SHELL_DEFAULTS>;
};

const containerSchema = z.object({
  Name: z.string(),
  State: z.object({ Running: z.boolean() }),
  Config: z.object({ Labels: z.record(z.string(), z.string()).nullable() }),
});
/**
 * The id is put into request paths as it is, so nothing but letters and digits may pass.
 */
const createdSchema = z.object({ Id: z.string().regex(/^[0-9a-zA-Z]+$/) });
/**
 * Docker reports null while a command still runs. That does not pass here, so an unfinished
 * command is never taken for one that ended with 0.
 */
const endedSchema = z.object({ ExitCode: z.int() });

/** The person's terminals in the containers of threads. */
export class ShellService {
  readonly #options: ShellServiceOptions;
  readonly #limits: typeof SHELL_DEFAULTS;
  readonly #terminals = new Map<string, Terminal>();
  /** The threads of terminals that are being opened. */
  readonly #opening: string[] = [];
  /**
   * The endings still on their way to Docker. Each takes itself out when it is done, and end waits
   * for the rest.
   */
  readonly #kills = new Set<Promise<void>>();
  /** The last size asked for is the one that stays. */
  readonly #resizes = new KeyedQueue();
  #closed = false;

  constructor(options: ShellServiceOptions) {
    this.#options = options;
    this.#limits = { ...SHELL_DEFAULTS, ...options.limits };
  }

  /** How many terminals a thread has open. */
  countForThread(threadId: string): number {
    return [...this.#terminals.values()].filter(({ session }) => session.threadId === threadId).length;
  }

  /** Whether a program runs in one of the thread's terminals. A shell that waits for a command is none. It never fails. */
  async isAtWork(threadId: string): Promise<boolean> {
    // A session can have ended while its entry is still in the map, until its reader is through.
    const open = [...this.#terminals].filter(([, { session }]) => session.threadId === threadId && !session.ended);
    const answers = open.map(async ([sessionId, { target }]) => {
      const { api, container } = target;
      const command = { Cmd: atWorkCommand(sessionId), AttachStdout: true };
      const created = await api.request("POST", `/containers/${encodeURIComponent(container)}/exec`, command);
      if (created.status !== 201) return false;
      const { Id } = createdSchema.parse(created.body);
      // Without Detach the answer lasts until the script ends, so the exit code is there to be
      // read on the next line.
      await api.request("POST", `/exec/${Id}/start`, { Detach: false, Tty: false });
      return endedSchema.parse(await api.find(`/exec/${Id}/json`)).ExitCode === 0;
    });
    // A question that failed counts as work, so a caller does not take an unknown state for an
    // idle one. A command that Docker refused to create counts as none.
    return (await Promise.allSettled(answers)).some((answer) => answer.status === "rejected" || answer.value);
  }

  /** Opens a login shell. A window has to read its output soon, or it is closed again. */
  async open({
    threadId,
    workspace,
    ...size
  }: Size & { threadId: string; workspace: CopiedWorkspace }): Promise<{ sessionId: string }> {
    // From here until the thread is entered in #opening nothing is awaited, so calls made at once
    // see each other. With three still opening and a limit of three, the fourth counts 0 + 3 and
    // is refused.
    this.#assertOpen();
    const { perThread, total } = this.#limits;
    const ofThread = this.countForThread(threadId) + this.#opening.filter((id) => id === threadId).length;
    if (ofThread >= perThread)
      throw new ShellUnavailable(`This thread already has ${perThread} terminals open. Close one first.`);
    if (this.#terminals.size + this.#opening.length >= total)
      throw new ShellUnavailable(`Tarnwick allows ${total} terminals at once. Close one first.`);
    this.#opening.push(threadId);
    try {
      return { sessionId: await this.#start(threadId, workspace, allowed(size)) };
    } finally {
      // Takes out one entry, since a thread may be opening several. The terminal is in the map by
      // then, so it may count twice for a moment but never slips through uncounted.
      this.#opening.splice(this.#opening.indexOf(threadId), 1);
    }
  }

  #assertOpen(): void {
    if (this.#closed) throw new ShellUnavailable("Tarnwick is closing.");
  }

  async #start(threadId: string, workspace: CopiedWorkspace, size: Size): Promise<string> {
    const { container, endpoint } = await this.#options.ensure(workspace);
    const target = { api: apiOf(endpoint), container };
    const sessionId = randomUUID();
    // Ownership is checked before anything is started, so no command runs in a container that
    // belongs to something else.
    await this.#assertOwned(target, workspace);
    const execId = await this.#createShell(target, sessionId, size);
    const { connection, head } = await this.#attach(target, execId);
    // The service may have closed during the waits above. end closes only what is in the map, and
    // this shell is not there yet, so it has to be ended here before the call is refused.
    if (this.#closed) {
      connection.destroy();
      this.#kill(sessionId, target);
      this.#assertOpen();
    }
    const exitCode = async () => {
      const { body } = await target.api.request("GET", `/exec/${execId}/json`, undefined, EXIT_CODE_MS);
      return endedSchema.parse(body).ExitCode;
    };
    const session = new TerminalSession({
      threadId,
      connection,
      head,
      limits: this.#limits,
      // A code that cannot be read in time, or at all, becomes null, so the session can still
      // report its exit.
      exitCode: () => exitCode().catch(() => null),
    });
    // The timer alone does not keep the process alive. It is set in the same step as the entry
    // below, so close finds the terminal when it fires.
    const attachTimer = setTimeout(() => this.close(sessionId), this.#limits.attachMs).unref();
    this.#terminals.set(sessionId, { session, target, execId, attachTimer });
    // Older engines do not take the size with the command.
    void this.resize(sessionId, size.cols, size.rows).catch(() => {});
    return sessionId;
  }

  /** The name alone proves nothing: another's container may have taken it. */
  async #assertOwned({ api, container }: Target, workspace: CopiedWorkspace): Promise<void> {
    const reply = await asked(api.request("GET", `/containers/${encodeURIComponent(container)}/json`));
    if (reply.status !== 200)
      throw new ShellUnavailable(`Docker could not find the sandbox (${engineFailure(reply)}).`);
    const found = containerSchema.safeParse(reply.body).data;
    const labels = found?.Config.Labels ?? {};
    // Docker puts a slash before the name. A reply of another shape leaves found undefined and so
    // counts as not owned.
    const isOwned =
      found?.Name === `/${container}` &&
      labels[LABEL_INSTALLATION] === this.#options.installationId &&
      labels[LABEL_WORKSPACE] === workspace.id;
    if (!isOwned) throw new ShellUnavailable("That container is not this thread’s sandbox, so no terminal was opened.");
    if (!found.State.Running) throw new ShellUnavailable("The sandbox is not running.");
  }

  /**
   * Creates the command without running it; that happens in #attach. ConsoleSize takes the rows
   * first, so 80 columns and 24 rows are sent as [24, 80].
   */
  async #createShell({ api, container }: Target, sessionId: string, { cols, rows }: Size): Promise<string> {
    const reply = await asked(
      api.request("POST", `/containers/${encodeURIComponent(container)}/exec`, {
        AttachStdin: true,
        AttachStdout: true,
        AttachStderr: true,
        Tty: true,
        DetachKeys: DETACH_KEYS,
        Cmd: shellCommand(sessionId),
        WorkingDir: "/workspace",
        Env: ["TERM=xterm-256color", "COLORTERM=truecolor"],
        ConsoleSize: [rows, cols],
      }),
    );
    const created = createdSchema.safeParse(reply.body).data;
    if (reply.status !== 201 || !created)
      throw new ShellUnavailable(`Docker would not start a shell (${engineFailure(reply)}).`);
    return created.Id;
  }

  /**
   * Starting the command turns the HTTP connection into the terminal's two-way stream. Bytes that
   * arrived along with the reply are in head, and the session needs them too or the first output
   * would be lost.
   */
  async #attach({ api }: Target, execId: string): Promise<{ connection: Duplex; head: Buffer }> {
    const attached = await asked(api.upgrade(`/exec/${execId}/start`, { Detach: false, Tty: true }));
    if ("refused" in attached)
      throw new ShellUnavailable(`Docker would not attach the shell (${engineFailure(attached.refused)}).`);
    return attached;
  }

  /** A terminal's output, for the one window that shows it. With its reader the terminal goes. */
  async *output(sessionId: string, signal: AbortSignal): AsyncGenerator<TerminalItem, void, undefined> {
    // This is a generator, so these checks run at the first read and not when output is called.
    // Nothing is awaited between looking at the timer and clearing it, so two readers cannot both
    // get through.
    const terminal = this.#terminals.get(sessionId);
    if (!terminal) throw new ProducerError("not-found", HAS_ENDED);
    if (!terminal.attachTimer) throw new ProducerError("invalid", "This terminal is already open in a window.");
    clearTimeout(terminal.attachTimer);
    terminal.attachTimer = undefined;
    const close = () => this.close(sessionId);
    // An abort closes the terminal at once, even while the reader is busy with an earlier item.
    // The close in the finally block then finds no entry and does nothing.
    signal.addEventListener("abort", close, { once: true });
    try {
      yield* terminal.session.read(signal);
    } finally {
      signal.removeEventListener("abort", close);
      close();
    }
  }

  write(sessionId: string, text: string): void {
    const { session } = this.#live(sessionId);
    if (!session.write(text)) throw new ShellUnavailable(TERMINAL_INPUT_FULL);
  }

  resize(sessionId: string, cols: number, rows: number): Promise<void> {
    const size = allowed({ cols, rows });
    // Resizes of one terminal run one after another. The terminal is looked up only when its turn
    // comes, as it may have closed while waiting.
    return this.#resizes.run(sessionId, async () => {
      const { target, execId } = this.#live(sessionId);
      const reply = await asked(target.api.request("POST", `/exec/${execId}/resize?h=${size.rows}&w=${size.cols}`));
      if (reply.status < 200 || reply.status > 299)
        throw new ShellUnavailable(`Docker could not resize the terminal (${engineFailure(reply)}).`);
    });
  }

  #live(sessionId: string): Terminal {
    const terminal = this.#terminals.get(sessionId);
    if (!terminal || terminal.session.ended) throw new ShellUnavailable(HAS_ENDED);
    return terminal;
  }

  /** The window has shown this many bytes more. */
  acknowledge(sessionId: string, bytes: number): void {
    // A count that arrives after the terminal has closed is ignored, since a window may still be
    // drawing its last output.
    this.#terminals.get(sessionId)?.session.acknowledge(bytes);
  }

  /** Ends a terminal with everything that runs in it. */
  close(sessionId: string): void {
    const terminal = this.#terminals.get(sessionId);
    if (!terminal) return;
    // The entry goes first, so a second close from the timer, the reader or an abort returns
    // above, and onClosed is called once for each terminal.
    this.#terminals.delete(sessionId);
    clearTimeout(terminal.attachTimer);
    terminal.session.close();
    this.#kill(sessionId, terminal.target);
    this.#options.onClosed?.(terminal.session.threadId);
  }

  /** Ending the connection does not end what the shell left running. */
  #kill(sessionId: string, { api, container }: Target): void {
    const path = `/containers/${encodeURIComponent(container)}`;
    // Catches everything itself, so nobody has to await it, and one failure does not cut short the
    // wait in end.
    const kill = async () => {
      try {
        const command = { Cmd: endCommand(sessionId, this.#limits.killGraceSeconds) };
        const created = await api.request("POST", `${path}/exec`, command);
        if (created.status !== 201) {
          // What ran in a container ended with it.
          const found = await api.find(`${path}/json`);
          if (found && containerSchema.parse(found).State.Running) throw new Error(engineFailure(created));
          return;
        }
        const { Id } = createdSchema.parse(created.body);
        // With Detach Docker answers as soon as the script has started. The grace passes inside
        // the container, and neither the window nor end waits for it.
        await api.request("POST", `/exec/${Id}/start`, { Detach: true, Tty: false });
      } catch (error) {
        this.#options.log("Could not stop the processes of a closed terminal.", error);
      }
    };
    const killing = kill();
    this.#kills.add(killing);
    void killing.then(() => this.#kills.delete(killing));
  }

  /** Closes all terminals for good, and waits a moment until Docker knows what to end. */
  async end(drainMs = DRAIN_MS): Promise<void> {
    // Set before anything is closed, so that a shell still being opened sees it after attaching
    // and ends itself.
    this.#closed = true;
    for (const sessionId of [...this.#terminals.keys()]) this.close(sessionId);
    await inTime(Promise.all(this.#kills), drainMs, () => {});
  }
}

function apiOf(endpoint: string): EngineApi {
  if (!endpoint.startsWith("unix://"))
    throw new ShellUnavailable("The terminal needs Docker on a local unix socket; this Docker endpoint is not one.");
  if (!endpoint.startsWith("unix:///")) throw new ShellUnavailable("The terminal could not find the Docker socket.");
  return new EngineApi(endpoint);
}

function allowed({ cols, rows }: Size): Size {
  // Fractions are cut off and the result is brought into the range, so a size that is too small or
  // too large is corrected, not refused.
  const within = (size: number, min: number, max: number) => Math.min(max, Math.max(min, Math.trunc(size)));
  return {
    cols: within(cols, TERMINAL_MIN_COLS, TERMINAL_MAX_COLS),
    rows: within(rows, TERMINAL_MIN_ROWS, TERMINAL_MAX_ROWS),
  };
}

/** Docker's silence is told like everything else that keeps a terminal from opening. */
async function asked<Reply>(request: Promise<Reply>): Promise<Reply> {
  try {
    return await request;
  } catch (error) {
    const { cause } = error as Error;
    // The cause holds what went wrong on the connection, such as ENOENT for a missing socket.
    // Without one the reason is empty, and the parentheses are left out of the message.
    const reason = cause instanceof Error ? cause.message.slice(0, MAX_REASON) : "";
    throw new ShellUnavailable(`Docker did not answer the terminal request${reason && ` (${reason})`}.`);
  }
}
