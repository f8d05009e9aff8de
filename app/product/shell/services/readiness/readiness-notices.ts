import type { ProviderStatus, RuntimeStatus } from "#ipc/provider.ts";
import { type Availability, READY, type Recovery } from "../../base/status/availability.ts";

/** What a read told, or that it failed; `unavailable` when this build does not offer it. */
type Reading<State extends string> =
  | { state: "unknown"; message: "" }
  | { state: "failed"; message: string; unavailable: boolean }
  | { state: State; message: string; recovery?: RuntimeStatus["recovery"] };
export type ProviderReading = Reading<ProviderStatus["state"] | "checking" | "stalled">;
export type RuntimeReading = Reading<RuntimeStatus["state"]>;

export type ReadinessNotice = {
  key: "connection" | "checking" | "provider" | "runtime" | "image";
  title: string | null;
  availability: Availability;
};

export type Recoveries = Record<"checkAgain" | "getImage" | "buildAgain", Recovery>;

/** Why a prompt is refused where the notice stands beside it. */
export const NOT_READY = "Prompts can’t run yet. The notice here says what is missing.";

const CHECKING: Availability = { state: "loading", message: "Checking whether prompts can run…" };
const GUIDE = { label: "Set up", to: { kind: "settings", section: "ai" } } as const;

const NOT_IN_BUILD: Availability = {
  state: "unavailable",
  reason: "unsupported",
  message: "Running prompts is not available in this build of Tarnwick yet.",
};

/** Whether prompts can run now, and what the composers say about it. */
export function describeReadiness(provider: ProviderReading, runtime: RuntimeReading, recoveries: Recoveries) {
  const providerHindrance = hindrance(provider, "the AI providers", recoveries);
  // A build without a sandbox runs prompts without one.
  const isAbsent = runtime.state === "failed" && runtime.unavailable;
  const runtimeHindrance = isAbsent ? null : hindrance(runtime, "The sandbox", recoveries);
  // Work in the person's own folder needs no sandbox.
  const submitInFolder = providerHindrance ?? READY;
  const submit = providerHindrance ?? runtimeHindrance ?? READY;
  if (provider.state === "unknown" || runtime.state === "unknown") {
    return {
      submit,
      submitInFolder,
      notices: [{ key: "checking", title: null, availability: CHECKING }] satisfies ReadinessNotice[],
    };
  }

  const notices: ReadinessNotice[] = [];
  const say = (key: ReadinessNotice["key"], title: string | null, availability: Availability) => {
    const speaksForItself = availability.state === "loading" || availability === NOT_IN_BUILD;
    notices.push({ key, title: speaksForItself ? null : title, availability });
  };
  if (providerHindrance) say("provider", "No AI provider is ready", providerHindrance);
  if (runtimeHindrance) say("runtime", runtimeTitle(runtime), runtimeHindrance);
  const image = imageAvailability(runtime, recoveries);
  if (image) say("image", "The sandbox image is not built yet", image);
  return { submit, submitInFolder, notices };
}

/** What keeps prompts from running; null when this status does not. */
function hindrance(
  reading: ProviderReading | RuntimeReading,
  subject: string,
  { checkAgain, buildAgain }: Recoveries,
): Availability | null {
  const { state, message } = reading;
  switch (state) {
    case "ready":
    case "image-missing":
    case "image-building":
      return null;
    case "unknown":
      return CHECKING;
    case "checking":
      return { state: "loading", message: message || `Checking ${subject}…` };
    case "failed":
      if (reading.unavailable) return NOT_IN_BUILD;
      return { state: "unavailable", reason: "error", message, recovery: checkAgain };
    default: {
      const recovery = "recovery" in reading && reading.recovery === "build-image" ? buildAgain : checkAgain;
      const reason = state === "error" || state === "stalled" ? "error" : "setup-required";
      return { state: "unavailable", reason, message: message || "Not ready yet.", recovery, guide: GUIDE };
    }
  }
}

/** What is wrong with Docker its own message says first. */
function runtimeTitle(runtime: RuntimeReading): string | null {
  if (runtime.state === "docker-unavailable") return null;
  if ("recovery" in runtime && runtime.recovery === "build-image") return "The sandbox image could not be built";
  return "The sandbox is not available";
}

/** A missing image keeps no prompt from running: its first run builds it. */
function imageAvailability({ state, message }: RuntimeReading, { getImage }: Recoveries): Availability | null {
  if (state === "image-missing") {
    return { state: "unavailable", reason: "setup-required", message, recovery: getImage };
  }
  return state === "image-building" ? { state: "loading", message: message || "Preparing the sandbox image…" } : null;
}
