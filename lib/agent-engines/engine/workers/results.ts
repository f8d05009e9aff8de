import { resultsFolder } from "../place-of-run.ts";
import type { ToolRun } from "../tool-run.ts";
import { LongResults } from "../tools/long-results.ts";

/** Where the lead of a run finds what is too long to be told. */
export async function resultsOf({ place, environment, payload }: ToolRun): Promise<LongResults> {
  const folder = place.kind === "folder" ? await resultsFolder(environment, payload.input.threadId) : null;
  return new LongResults(place, folder);
}
