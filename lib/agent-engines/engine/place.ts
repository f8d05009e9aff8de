import type { Readable } from "node:stream";

export type CommandOptions = {
  /** Relative to the place's folder, or absolute within the place. */
  cwd?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
  /** A stream is for a program that is spoken with. */
  stdin?: string | Uint8Array | Readable;
  /** The command may change nothing outside fresh scratch space, and reaches no network. */
  readOnly?: boolean;
  /** Hears the output as it comes, which may be endless. What the command gives at its end then holds none of it. */
  onOutput?(chunk: string, stream: "stdout" | "stderr"): void;
};

export type CommandEnd = {
  /** Null when it was late or cancelled. */
  exitCode: number | null;
  stdout: Uint8Array;
  stderr: Uint8Array;
  timedOut: boolean;
};

export type PlaceFile = { kind: "file" | "folder"; size: number; mode: number; modifiedMs: number };

/** Where a run's tools work: the thread's container, or the person's own folder. Paths outside it are refused. */
export interface Place {
  readonly kind: "container" | "folder";
  /** The workspace folder, as the agent names it. */
  readonly folder: string;
  /** Where the agent starts. */
  readonly startFolder: string;
  /** Runs a shell command. Everything that it started ends with it, also when it is late or cancelled. */
  run(command: string, options?: CommandOptions): Promise<CommandEnd>;
  /** Fails with a readable sentence when there is no such file. */
  read(path: string): Promise<Uint8Array>;
  /** Writes the whole file or nothing, makes its folders, and keeps its permission bits unless others are given. */
  write(path: string, content: Uint8Array | string, mode?: number): Promise<void>;
  remove(path: string): Promise<void>;
  stat(path: string): Promise<PlaceFile | null>;
  /** The path as the place knows it, after links; fails when it leads outside. */
  resolve(path: string): Promise<string>;
}
