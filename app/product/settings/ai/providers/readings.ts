/*
 * Turns the status of the classifier and that of the container runtime into a badge and a line of
 * text. Both functions go by the given status alone and remember nothing, so a new status needs a
 * new call. The text is either fixed wording or the message that came with the status, and live is
 * set only while a state is expected to pass.
 */
import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { RuntimeStatus } from "#ipc/provider.ts";
import type { ConnectionBadge } from "./provider-connection.ts";

export type Reading = { badge: ConnectionBadge; description: string; live?: boolean };

/** How the model stands that sorts prompts. */
export function quickHelperReading({
  selection,
  availability,
  options,
}: ClassifierStatus): Reading & { title: string } {
  const title = selection?.label ?? "None chosen";
  switch (availability.state) {
    case "loading":
      return { title, badge: { label: "Checking…", variant: "neutral" }, description: "", live: true };
    case "unavailable":
      return { title, badge: { label: "Not ready", variant: "warning" }, description: availability.message };
    case "ready":
      // Ready does not mean that a model is chosen. Without a selection the hint to connect an AI
      // appears only when options is empty.
      return selection
        ? {
            title,
            badge: { label: "Ready", variant: "success" },
            description:
              selection.selectedBy === "person"
                ? "reads the prompts and answers of all threads, to name them and sum them up"
                : "reads prompts and answers, to name threads and sum them up; local models do that for their own",
          }
        : {
            title,
            badge: { label: "Auto mode needs one", variant: "neutral" },
            description: options.length > 0 ? "" : "connect an AI first",
          };
  }
}

/** How Docker and the sandbox's image stand. */
export function sandboxReading({ state, message, progress, recovery }: RuntimeStatus): Reading {
  switch (state) {
    case "ready":
      return {
        badge: { label: "Ready", variant: "success" },
        description: "each thread’s apps run in a container of their own",
      };
    case "image-building": {
      // A step "3/7" gives "Building its image, 3 of 7"; without a step nothing follows the word
      // image.
      const step = progress?.step ? `, ${progress.step.replace("/", " of ")}` : "";
      return {
        badge: { label: `Building its image${step}`, variant: "info" },
        description: "you can go on meanwhile",
        live: true,
      };
    }
    case "image-missing":
      return { badge: { label: "No image yet", variant: "neutral" }, description: message };
    case "docker-unavailable":
      // Only "install-docker" gets the fixed advice; with any other recovery the message of the
      // status is shown.
      return recovery === "install-docker"
        ? {
            badge: { label: "Not installed", variant: "warning" },
            description: "install Docker or OrbStack, start it, then check again",
          }
        : { badge: { label: "Not running", variant: "warning" }, description: message };
    case "error":
      return { badge: { label: "Problem", variant: "error" }, description: message };
  }
}
