export type CommandArgs = Readonly<Record<string, unknown>>;

/** Something that the window can ask of the page. */
export type Command = {
  /** What the text of a failure begins with. */
  failure: string;
  /** Gives the answer's record. Only what may last looks at the signal. */
  run(args: CommandArgs, signal: AbortSignal): unknown;
};

/** By the names that the window uses. */
export type Commands = Readonly<Record<string, Command>>;
