/*
 * Starts to prepare the sandbox image in the background and turns each state it reports into an
 * activity label, so that the caller gets null at once and does not wait for the image.
 */
import type { ImageState } from "#sandbox/images/image-state.ts";
import { labelOf } from "../runtime/local-runtime.ts";
import type { Execution } from "./execution.ts";

/** Begins to get the sandbox image. Windows read on the way how it goes. */
export function prepareRuntimeImage({ activity, background, runtime }: Execution): null {
  let told: string | null = null;
  const tell = (state: ImageState) => {
    const label = describe(state);
    if (label !== null && label !== told) activity.publish({ kind: "activity", label });
    // Also kept when it is null, so a label may be published again after a phase without one.
    told = label;
  };
  background.track(runtime.images.prepareImage(tell));
  return null;
}

function describe(state: ImageState): string | null {
  switch (state.phase) {
    case "building":
      return `Preparing the sandbox image: ${labelOf(state.progress)}`;
    case "ready":
      return "The sandbox image is ready.";
    case "error":
      return `The sandbox image build failed: ${state.detail}`;
    default:
      return null;
  }
}
