/*
 * Checks the words that a person reads for a provider in a given state. `read` joins the parts of
 * a connection into one line, and the table matches that line against patterns, so the order of
 * the parts is tested along with their text. The last test looks at a server that words its own
 * trouble.
 */
import { expect, test } from "vitest";
import type { ProviderDetail } from "#ipc/provider.ts";
import { providerStatus } from "#test/provider-records.ts";
import { toProviderConnection } from "./provider-connection.ts";

/**
 * A row names the state and just those other fields that matter to its case.
 */
type Told = Partial<ProviderDetail> & Pick<ProviderDetail, "state">;

/** What a person reads of a provider that tells this, from its badge to the last line. */
function read(provider: "codex" | "claude" | "ollama" | "api", told: Told, onboarding = false) {
  const detail = providerStatus({ [provider]: told }).providers![provider];
  const {
    badge,
    description,
    steps,
    commands,
    alternative = "",
    canStart,
  } = toProviderConnection(detail, {
    onboarding,
  });
  // Makes the offer to start visible in the joined line, since `canStart` has no words of its own.
  const offer = canStart ? ["(start)"] : [];
  // Empty parts drop out, so a ready Codex on a key reads "Ready · API key | billed per token to
  // your OpenAI account".
  return [badge.label, description, ...steps, ...commands, alternative, ...offer].filter(Boolean).join(" | ");
}

// The anchors carry meaning. A pattern that ends in `not running\.$` also proves that no "(start)"
// follows, and `^Not supported` that the badge comes first.
test.each<[string, Parameters<typeof read>, RegExp]>([
  ["is paid by a subscription", ["claude", { state: "ready", billing: "subscription" }], /^Ready \| your Claude sub/],
  ["runs on a key", ["codex", { state: "ready", billing: "api-key" }], /^Ready · API key \| billed .* OpenAI account$/],
  [
    "has a key alone",
    ["codex", { state: "api-key-only" }],
    /^API key found .*Tarn runs Codex on it, .*your OpenAI account\..*your ChatGPT subscription .*\| codex login$/,
  ],
  [
    "waits for a sign-in",
    ["claude", { state: "signed-out" }],
    /run claude, then .*\| \/login \| .*API keys section below/,
  ],
  ["waits for it in the set-up", ["codex", { state: "signed-out" }, true], /\| codex login \| .*Choose API key above/],
  [
    "is missing",
    ["codex", { state: "not-installed" }],
    /Install the Codex .*Node\.js.*other install methods\. \| npm .*\| codex login$/,
  ],
  ["is too old", ["claude", { state: "unsupported", message: "Update it." }], /^Not supported \| Update it\.$/],
  ["can be started", ["ollama", { state: "not-running", recovery: ["start", "check"] }], /not running\. \| \(start\)$/],
  ["can't be started", ["ollama", { state: "not-running", recovery: ["check"] }], /not running\.$/],
  ["forgets too soon", ["ollama", { state: "no-models", recovery: ["context"] }], /^Context too small .*never changes/],
  [
    "has no model",
    ["ollama", { state: "no-models", recovery: ["pull"] }],
    /^No usable model .*\| ollama pull qwen3:4b$/,
  ],
  ["has no key", ["api", { state: "not-installed" }], /^Setup needed \| Save a model provider’s key below/],
])("says what to do about a provider that %s", (_case, asked, words) => {
  expect(read(...asked)).toMatch(words);
});

test("leaves it to a Marlow server to say what it lacks", () => {
  // Borrows Ollama's record and changes the provider and the message.
  const told = { ...providerStatus({}).providers!.ollama, provider: "marlow", message: "Load a model." } as const;
  const words = (state: ProviderDetail["state"]) => {
    const { badge, steps, commands } = toProviderConnection({ ...told, state });
    return [badge.label, ...steps, ...commands];
  };
  // The message is the single step, without the pull command that Ollama would get in this state.
  expect(words("no-models")).toEqual(["No usable model", "Load a model."]);
  expect(words("not-running")).toEqual(["Setup needed", "Load a model."]);
  // Once the server is ready, its message is no longer shown as a step.
  expect(words("ready")).toEqual(["Ready"]);
});
