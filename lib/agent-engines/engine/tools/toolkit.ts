import type { z } from "zod";
import type { EngineTool, ToolOutcome } from "../tool.ts";
import type { ToolRun } from "../tool-run.ts";
import type { LongResults } from "./long-results.ts";
import type { ReachableAddresses } from "./reachable-addresses.ts";
import type { SeenFiles } from "./seen-files.ts";

/** What the tools of a run share. */
export type Toolkit = ToolRun & {
  /** The names of all of them. */
  names: ReadonlySet<string>;
  seen: SeenFiles;
  results: LongResults;
  addresses: ReachableAddresses;
  /** The run must not change anything, so its shell cannot. */
  readOnlyShell: boolean;
};

/** A tool as it is written here. The catalog knows what else there is to it. */
export type ToolBody<Input extends z.ZodObject = z.ZodObject> = Omit<
  EngineTool<Input>,
  "name" | "wireName" | "changes"
>;

/** Lets the arguments be typed by the schema beside them. */
export function toolBody<Input extends z.ZodObject>(body: ToolBody<Input>): ToolBody<Input> {
  return body;
}

export function textResult(text: string): ToolOutcome {
  return { ok: true, content: [{ type: "text", text }] };
}
