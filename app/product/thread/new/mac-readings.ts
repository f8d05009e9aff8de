/*
 * Turns the status records of providers, classifier and sandbox runtime into one flat list of
 * readings, each with a name, a word, a tone and perhaps advice. `macReadings` fixes the order and
 * leaves out providers that are neither ready nor listed in `SIGN_IN`. One function for each kind
 * of status then picks the wording. Nothing is kept between calls, so the result depends on the
 * given statuses alone.
 */
import type { ClassifierStatus } from "#ipc/classifier.ts";
import type { ProviderDetail, ProviderStatus, RuntimeStatus } from "#ipc/provider.ts";
import type { Tone } from "#kit/tones.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import { providerDetails } from "../../shell/services/providers/provider-details.ts";

export type Reading = {
  name: string;
  word: string;
  tone: Tone;
  live?: boolean | undefined;
  /** What the person can do about it. What stands between backticks is for a terminal. */
  advice?: string | undefined;
};

const NAMES: Record<ProviderId, string> = {
  codex: "Codex",
  claude: "Claude Code",
  ollama: "Ollama",
  marlow: "Marlow",
  api: "API keys",
};

/**
 * Being a key here also keeps a provider in the list while it is not ready, so a new entry changes
 * what is shown as well as the advice.
 */
const SIGN_IN: Partial<Record<ProviderId, string>> = {
  codex: "In a terminal, run `codex login`.",
  claude: "In a terminal, run `claude`, then type `/login`.",
};

/**
 * The tone also decides about advice: `providerReading` passes the provider's message on only for
 * "attention" and "danger". A state made "neutral" here would lose its message.
 */
const PROVIDER_WORDS: Record<ProviderDetail["state"], [word: string, tone: Tone]> = {
  ready: ["Ready", "success"],
  checking: ["Checking…", "active"],
  "not-installed": ["Not installed", "neutral"],
  unsupported: ["Not supported", "attention"],
  "signed-out": ["Sign-in needed", "attention"],
  "api-key-only": ["API key found", "attention"],
  "not-running": ["Not running", "attention"],
  "no-models": ["No usable model", "attention"],
  error: ["Problem", "danger"],
};

/** What this Mac has for running prompts. What is not known is left out. */
export function macReadings({
  providers,
  classifier,
  runtime,
}: {
  providers: ProviderStatus["providers"] | null;
  classifier: ClassifierStatus | null;
  runtime: RuntimeStatus | null;
}): Reading[] {
  return [
    // An agent is worth setting up; the others are named to those who use them.
    ...providerDetails(providers)
      .filter(({ provider, state }) => provider in SIGN_IN || state === "ready")
      .map(providerReading),
    ...(classifier ? [classifierReading(classifier)] : []),
    ...(runtime ? [runtimeReading(runtime)] : []),
  ];
}

function providerReading({ provider, state, message }: ProviderDetail): Reading {
  const [word, tone] = PROVIDER_WORDS[state];
  // Signing in has its own instructions, and the provider's message is not used for it. The empty
  // text of the calm states becomes `undefined` below.
  const advice = state === "signed-out" ? SIGN_IN[provider] : tone === "attention" || tone === "danger" ? message : "";
  return { name: NAMES[provider], word, tone, live: state === "checking", advice: advice || undefined };
}

function classifierReading({ selection, availability }: ClassifierStatus): Reading {
  const name = "Quick helper";
  if (availability.state === "loading") return { name, word: "Checking…", tone: "active", live: true };
  if (availability.state === "unavailable") {
    return { name, word: "Not ready", tone: "attention", advice: availability.message };
  }
  // Having no selection is a neutral state and not a problem, so it comes without advice.
  return selection ? { name, word: selection.label, tone: "success" } : { name, word: "None chosen", tone: "neutral" };
}

function runtimeReading({ state, message, progress, recovery }: RuntimeStatus): Reading {
  const name = "Sandbox";
  switch (state) {
    case "ready":
      return { name, word: "Ready", tone: "success" };
    case "image-building": {
      // A step of "3/7" gives "Building its image, 3 of 7"; without a step the word ends after
      // "image".
      const step = progress?.step?.replace("/", " of ");
      return { name, word: `Building its image${step ? `, ${step}` : ""}`, tone: "active", live: true };
    }
    case "image-missing":
      return { name, word: "Its image comes with the first run", tone: "neutral" };
    case "docker-unavailable":
      return {
        name,
        word: recovery === "install-docker" ? "Not installed" : "Not running",
        tone: "attention",
        advice: message,
      };
    case "error":
      return { name, word: "Problem", tone: "danger", advice: message };
  }
}
