/*
 * Pins what the provider schemas accept, from the start request through model lists and overall
 * status to subscription usage. One small valid option and one detail serve as the base, and each
 * case changes a single aspect, so a failure points at the rule under test. Status and details are
 * strict, whereas usage records drop fields they do not know.
 */
import { describe, expect, test } from "vitest";
import { provider, providerDetailSchema, providerStatusSchema, providerUsageSchema } from "./provider.ts";

const option = {
  value: "codex:a",
  provider: "codex",
  modelId: "a",
  label: "A",
  searchText: "a",
  groupLabel: "Codex",
  order: 0,
  availability: { state: "ready" },
};
/**
 * Valid as it stands, with every required field; the tests below spread it and override only what
 * they examine.
 */
const detail = { provider: "codex", state: "ready", message: "", checkedAt: null, recovery: [], models: [option] };

test("only Ollama can be started from a window", () => {
  const fits = (name: string) => provider["provider.start"].request.safeParse({ provider: name }).success;
  expect([fits("ollama"), fits("codex")]).toEqual([true, false]);
});

test("a provider reports at most 3,000 models", () => {
  // Repeats one and the same option, which works because the schema limits the length but does not
  // look for duplicates.
  const fits = (count: number) =>
    providerDetailSchema.safeParse({ ...detail, models: Array(count).fill(option) }).success;
  expect([fits(3_000), fits(3_001)]).toEqual([true, false]);
});

test("a status may lack Marlow and no other provider", () => {
  // Builds the providers from the names given and sets each detail's own provider to match its
  // key. The models inside still say codex, which the schema does not compare.
  const fits = (...names: string[]) =>
    providerStatusSchema.safeParse({
      state: "ready",
      message: "Ready: Codex.",
      providers: Object.fromEntries(names.map((name) => [name, { ...detail, provider: name }])),
    }).success;
  expect(fits("codex", "claude", "ollama", "api")).toBe(true);
  // Has four entries like the line above, but api is missing, and having marlow does not make up
  // for it.
  expect(fits("codex", "claude", "ollama", "marlow")).toBe(false);
});

describe("subscription usage", () => {
  const checkedAt = "2026-02-03T04:05:06.789Z";
  const limit = { allowed: true, limitReached: null, primary: null, secondary: null };
  // Carries the fields that the Codex shape requires and Claude's record lacks, such as allowed
  // and primary; that is why Claude's usage under the name codex is refused.
  const codex = { ...limit, checkedAt, planType: null, additionalLimits: [], resetCreditsAvailable: null };
  // A usedPercent of 100 is the upper bound and still fits.
  const claude = { checkedAt, windows: [{ label: "Week", usedPercent: 100, resets: null }] };

  test.each([
    ["Claude's", { state: "ready", provider: "claude", usage: claude }, true],
    ["Codex's", { state: "ready", provider: "codex", usage: codex }, true],
    ["one provider's under the other's name", { state: "ready", provider: "codex", usage: claude }, false],
    [
      "a time of another zone",
      { state: "ready", provider: "claude", usage: { ...claude, checkedAt: "2026-02-03T04:05:06+01:00" } },
      false,
    ],
  ])("%s", (_name, reply, fits) => {
    expect(providerUsageSchema.safeParse(reply).success).toBe(fits);
  });

  test("fields that an agent adds are dropped", () => {
    const reply = { state: "ready", provider: "claude", usage: { ...claude, mood: "good" }, at: 1 };
    // Two levels are covered: at goes from the reply itself and mood from the usage inside it. A
    // strict object at either level would make parse throw.
    expect(providerUsageSchema.parse(reply)).toEqual({ state: "ready", provider: "claude", usage: claude });
  });
});
