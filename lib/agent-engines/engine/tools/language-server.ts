/*
 * Runs a language server as a process in the place and speaks JSON-RPC with it over standard input
 * and output. A check waits for the handshake, opens the files with their present text, asks for
 * diagnostics where the server offers that, waits for published ones otherwise, and closes the
 * files again. Output gathers in one buffer and is cut into messages, which settle waiting
 * requests, get an answer, or update the published diagnostics and the progress that `#settle`
 * watches. The first failure is kept and rejects every request still waiting.
 */
import { extname } from "node:path/posix";
import { PassThrough } from "node:stream";
import { z } from "zod";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { Place } from "../place.ts";
import { type LanguageServerKind, SERVER_PATH } from "./language-servers.ts";

/** A server may first read the whole project. */
const LONGEST_CHECK_MS = 90_000;
/** Some tell of a file several times, each time knowing more. */
const QUIET_MS = 1_500;
const SAMPLE_MS = 100;

const diagnosticSchema = z.looseObject({
  range: z.object({ start: z.object({ line: z.int(), character: z.int() }) }),
  severity: z.int().optional(),
  message: z.string(),
  source: z.string().optional(),
});
export type Diagnostic = z.infer<typeof diagnosticSchema>;

const messageSchema = z.looseObject({
  id: z.union([z.int(), z.string()]).optional(),
  method: z.string().optional(),
  params: z.unknown().optional(),
  result: z.unknown().optional(),
  error: z.object({ message: z.string() }).optional(),
});
const publishedSchema = z.object({ uri: z.string(), diagnostics: z.array(diagnosticSchema) });
const progressSchema = z.object({
  token: z.union([z.int(), z.string()]),
  value: z.looseObject({ kind: z.string().optional() }),
});
/**
 * An answer without `items` counts as one without diagnostics.
 */
const pulledSchema = z.looseObject({ items: z.array(diagnosticSchema).default([]) });

export type LanguageServerStart = { place: Place; kind: LanguageServerKind; readOnly: boolean };

/** A running language server. It stays for the whole run, since its start takes longest. */
export class LanguageServer {
  readonly #place: Place;
  readonly #kind: LanguageServerKind;
  readonly #input = new PassThrough();
  readonly #stop = new AbortController();
  /**
   * Requests that wait for an answer, by their id. An entry goes when its answer comes or the
   * server fails.
   */
  readonly #answers = new Map<number, PromiseWithResolvers<unknown>>();
  /**
   * The latest diagnostics by decoded URI, in the form that `uriOf` gives.
   */
  readonly #published = new Map<string, Diagnostic[]>();
  /**
   * The tokens of work that the server has begun and not yet ended.
   */
  readonly #progress = new Set<string | number>();
  readonly #ended: Promise<unknown>;
  readonly #ready: Promise<unknown>;
  #received = Buffer.alloc(0);
  /**
   * When the server last published diagnostics or told of progress, or when the present wait
   * began.
   */
  #newsAt = 0;
  #requests = 0;
  /**
   * One count for all files, so a file that is opened again gets a higher version than before.
   */
  #version = 0;
  #failure: Error | undefined;

  constructor({ place, kind, readOnly }: LanguageServerStart) {
    this.#place = place;
    this.#kind = kind;
    const command = `${SERVER_PATH} exec ${kind.command}`;
    const options = { cwd: place.folder, readOnly, stdin: this.#input, signal: this.#stop.signal };
    // A normal end and an error both lead to `#fail`, so this promise does not reject and `end`
    // can simply await it. Only standard output carries messages; the rest is ignored.
    this.#ended = place
      .run(command, { ...options, onOutput: (chunk, stream) => stream === "stdout" && this.#hear(chunk) })
      .catch((error) => error)
      .then(() => this.#fail(new Error(`${kind.command} ended before it had an answer.`)));
    this.#ready = this.#open();
    this.#ready.catch(() => {}); // Each check hears of it.
  }

  /**
   * Also true once the output could not be understood, even if the process is still stopping.
   */
  get hasEnded(): boolean {
    return this.#failure !== undefined;
  }

  /** What the server has to say about files as they are now, by their paths. */
  async check(paths: readonly string[], signal: AbortSignal): Promise<Map<string, Diagnostic[]>> {
    // Throws here if the handshake failed.
    const capabilities = (await this.#ready) as { diagnosticProvider?: unknown };
    const files = new Map<string, string>();
    for (const path of paths) files.set(path, await this.#openFile(path));
    const pulled = capabilities.diagnosticProvider
      ? await this.#pull([...files.values()])
      : new Map<string, Diagnostic[]>();
    // Files with a pulled answer need no published one, but the wait for quiet and for the end of
    // progress holds even when no file is left.
    await this.#settle(
      [...files.values()].filter((uri) => !pulled.has(uri)),
      signal,
    );
    // The protocol lets a file be opened again only after it was closed, and the next check opens
    // it with its new text.
    for (const uri of files.values()) this.#notify("textDocument/didClose", { textDocument: { uri } });
    return new Map(
      [...files].map(([path, uri]) => [path, [...(pulled.get(uri) ?? []), ...(this.#published.get(uri) ?? [])]]),
    );
  }

  async end(): Promise<void> {
    // The abort must come first, since `#ended` settles only when the process is over.
    this.#stop.abort();
    await this.#ended;
  }

  async #open(): Promise<unknown> {
    const rootUri = uriOf(this.#place.folder);
    const workspaceFolders = [{ uri: rootUri, name: "workspace" }];
    const answer = await this.#request("initialize", {
      processId: null,
      rootUri,
      workspaceFolders,
      capabilities: {
        textDocument: { synchronization: {}, publishDiagnostics: {}, diagnostic: {} },
        workspace: { configuration: true, workspaceFolders: true },
        window: { workDoneProgress: true },
      },
    });
    // The protocol wants this only after the answer to `initialize`, and other messages about
    // files after it.
    this.#notify("initialized", {});
    return z.object({ capabilities: z.looseObject({}) }).parse(answer).capabilities;
  }

  async #openFile(path: string): Promise<string> {
    const text = Buffer.from(await this.#place.read(path)).toString();
    const uri = uriOf(await this.#place.resolve(path));
    // Forgets what an earlier check heard, so that `#settle` waits for news of this text. It must
    // come before the file is opened, or a fresh answer could be lost.
    this.#published.delete(uri);
    const languageId = this.#kind.languages[extname(path)];
    this.#notify("textDocument/didOpen", { textDocument: { uri, languageId, version: ++this.#version, text } });
    return uri;
  }

  async #pull(uris: string[]): Promise<Map<string, Diagnostic[]>> {
    const answers = uris.map(async (uri) => {
      const answer = await this.#request("textDocument/diagnostic", { textDocument: { uri } });
      return [uri, pulledSchema.parse(answer).items] as const;
    });
    // The requests go out together, and one that is rejected fails the whole check.
    return new Map(await Promise.all(answers));
  }

  /** Waits until each file was told of and nothing is under way. */
  async #settle(uris: string[], signal: AbortSignal): Promise<void> {
    const late = timeLimit(LONGEST_CHECK_MS);
    const isSettled = () =>
      uris.every((uri) => this.#published.has(uri)) &&
      this.#progress.size === 0 &&
      Date.now() - this.#newsAt > QUIET_MS;
    // Starts the quiet time anew, so every check that settles waits for at least `QUIET_MS`, also
    // with a server that says nothing.
    this.#newsAt = Date.now();
    // Running out of time is no error: the loop just ends, and `check` gives what has come by
    // then. A failure or an aborted signal throws instead.
    while (!isSettled() && !late.aborted) {
      if (this.#failure) throw this.#failure;
      await sleep(SAMPLE_MS, signal);
      signal.throwIfAborted();
    }
  }

  #request(method: string, params: object): Promise<unknown> {
    const id = ++this.#requests;
    const answer = Promise.withResolvers<unknown>();
    if (this.#failure) answer.reject(this.#failure);
    // Stands in the map before the message is sent, so that the answer finds it.
    this.#answers.set(id, answer);
    this.#send({ id, method, params });
    return answer.promise;
  }

  #notify(method: string, params: object): void {
    this.#send({ method, params });
  }

  #send(message: object): void {
    const body = JSON.stringify({ jsonrpc: "2.0", ...message });
    // The length counts bytes and not characters: an `é` in the body counts as 2.
    this.#input.write(`Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`);
  }

  /** A server that cannot be understood is of no use. */
  #hear(chunk: string): void {
    try {
      this.#receive(chunk);
    } catch (error) {
      this.#fail(error as Error);
      this.#stop.abort();
    }
  }

  #receive(chunk: string): void {
    // A chunk may hold part of a message or several, so bytes are kept until a message is whole.
    this.#received = Buffer.concat([this.#received, Buffer.from(chunk)]);
    for (;;) {
      const end = this.#received.indexOf("\r\n\r\n");
      const [, length] = /Content-Length: *(\d+)/i.exec(this.#received.toString("latin1", 0, Math.max(0, end))) ?? [];
      const from = end + 4;
      // After `Content-Length: 20` the blank line starts at byte 18 and the body at 22, so nothing
      // is taken before 42 bytes are there. Until then the buffer stays as it is for the next
      // chunk.
      if (end === -1 || !length || this.#received.length < from + Number(length)) return;
      const body = this.#received.toString("utf8", from, from + Number(length));
      this.#received = this.#received.subarray(from + Number(length));
      this.#take(messageSchema.parse(JSON.parse(body)));
    }
  }

  #take({ id, method, params, result, error }: z.infer<typeof messageSchema>): void {
    // Without a method it is an answer to one of our requests. With a method and an id the server
    // asks something and gets an answer; with a method alone it only tells.
    if (method === undefined) {
      const answer = this.#answers.get(id as number);
      this.#answers.delete(id as number);
      if (error) answer?.reject(new Error(error.message));
      else answer?.resolve(result);
    } else if (id !== undefined) this.#send({ id, result: this.#answerTo(method, params) });
    else if (method === "textDocument/publishDiagnostics") {
      const { uri, diagnostics } = publishedSchema.parse(params);
      this.#published.set(decodeURI(uri), diagnostics);
      this.#newsAt = Date.now();
    } else if (method === "$/progress") {
      const { token, value } = progressSchema.parse(params);
      if (value.kind === "begin") this.#progress.add(token);
      if (value.kind === "end") this.#progress.delete(token);
      this.#newsAt = Date.now();
    }
  }

  /** Servers ask for settings, of which there are none, and want everything else merely acknowledged. */
  #answerTo(method: string, params: unknown): unknown {
    if (method !== "workspace/configuration") return null;
    // The protocol expects one value for each item asked for, in the same order: two items give
    // `[null, null]`.
    return z
      .object({ items: z.array(z.unknown()) })
      .parse(params)
      .items.map(() => null);
  }

  #fail(error: Error): void {
    // Keeps the first cause. After an unreadable message the process is stopped too, and its
    // ending must not hide why.
    this.#failure ??= error;
    for (const answer of this.#answers.values()) answer.reject(this.#failure);
    this.#answers.clear();
  }
}

/** Without escapes, which every server writes in its own way. */
const uriOf = (path: string) => `file://${path}`;
