import type { z } from "zod";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ToolMedia } from "#shared/events/tools.ts";

export type ToolContent = { type: "text"; text: string } | { type: "image"; mediaType: string; base64: string };

export type ToolOutcome = {
  ok: boolean;
  /** What the model reads. */
  content: ToolContent[];
  /** What the transcript keeps, where that is a record rather than the text. */
  result?: unknown;
  /** Pictures and recordings for the transcript that the model does not read. */
  media?: ToolMedia;
};

/** One call of a tool by the model. */
export type ToolUse = {
  /** The call's id in the run's events. */
  id: string;
  signal: AbortSignal;
  /** For what happens during the call: live output, a changed file. The call and its result are written by the driver. */
  emit(event: TarnEvent): void;
};

/** A tool that the engine gives its model, whichever agent or model leads the run. */
export type EngineTool<Input extends z.ZodObject = z.ZodObject> = {
  name: string;
  /** What Codex calls it. */
  wireName: string;
  description: string;
  input: Input;
  /** Calls of tools that change something run one after another. */
  changes: boolean;
  /** Throws only what the model is to read as the tool's failure. */
  run(input: z.infer<Input>, use: ToolUse): Promise<ToolOutcome>;
};
