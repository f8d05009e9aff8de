import { build } from "../../scripts/build.ts";

/** Tests of the whole application run what a person would run. */
export async function setup(): Promise<void> {
  await build();
}
