import { expect, test } from "vitest";
import { classifierStatusSchema } from "#ipc/classifier.ts";
import type { LocalModelOption, ProviderDetail } from "#ipc/provider.ts";
import { PROVIDER_IDS, type ProviderId } from "#shared/engines/engine-id.ts";
import { temporaryDatabase } from "#test/database.ts";
import { model } from "#test/provider-records.ts";
import { ProviderRegistry } from "../providers/registry.ts";
import { Settings } from "../storage/settings.ts";
import { ClassifierChoiceRefused, ClassifierSelection } from "./selection.ts";

type Ready = Partial<Record<ProviderId, LocalModelOption[]>>;

async function selectionWith(ready: Ready) {
  const settings = new Settings(await temporaryDatabase());
  // Reads `ready` when a check runs, not at setup, so deleting a key later turns that provider to
  // not-running. Tests that change the record then pass `check` as true to have it read again.
  const statusOf = (provider: ProviderId): Omit<ProviderDetail, "checkedAt"> => ({
    provider,
    state: ready[provider] ? "ready" : "not-running",
    message: `Start ${provider}.`,
    recovery: ["start"],
    models: ready[provider] ?? [],
  });
  const modules = Object.fromEntries(
    PROVIDER_IDS.map((id) => [id, { id, check: async () => ({ status: statusOf(id), runtime: { binary: id } }) }]),
  ) as ConstructorParameters<typeof ProviderRegistry>[0]["modules"];
  const selection = new ClassifierSelection({ registry: new ProviderRegistry({ settings, modules }), settings });
  const status = async (check = false) => classifierStatusSchema.parse(await selection.status({ check }));
  return { ready, settings, selection, status };
}

const local = (value: string, order: number) =>
  model(value, { order, groupLabel: "Local models", provider: "custom-openai" });
const behindKey = (value: string, provider: string) => model(value, { groupLabel: "API", provider });
const gpt = (...names: string[]) => names.map((name) => model(`codex:${name}`));

// In the first row both Luna names match, and 5.2 ranks as 5002 over 5000 for plain 5. The third
// row has neither a Luna nor a mini, so the first listed model is taken. The fourth lists order 2
// before order 1 to show that order decides, not position.
test.each<[string, Ready, string | undefined]>([
  [
    "Codex's newest small model",
    { codex: gpt("gpt-5-luna", "gpt-5.2-luna-mini", "gpt-5-mini") },
    "codex:gpt-5.2-luna-mini",
  ],
  ["Codex's mini model", { codex: gpt("gpt-5.5", "gpt-5-mini") }, "codex:gpt-5-mini"],
  ["any model of Codex", { codex: gpt("gpt-5.5", "gpt-5.4") }, "codex:gpt-5.5"],
  [
    "the first local model, as Claude Code has no small one",
    { claude: [model("claude-code:opus")], ollama: [local("api:custom-openai/b", 2), local("api:custom-openai/a", 1)] },
    "api:custom-openai/a",
  ],
  ["nothing that costs money", { api: [behindKey("api:openai/gpt-5", "openai")] }, undefined],
])("without a choice it takes %s", async (_, ready, engineId) => {
  const { selection, status } = await selectionWith(ready);
  const { selection: chosen, availability, options } = await status();
  expect(chosen?.engineId).toBe(engineId);
  expect(options.some((option) => option.recommended && option.engineId === engineId)).toBe(engineId !== undefined);
  if (engineId) {
    expect(availability).toEqual({ state: "ready" });
    expect(await selection.target("codex:gpt-5.5")).toMatchObject({ ok: true, target: { engineId } });
  } else {
    expect(availability).toMatchObject({ message: expect.stringMatching(/^Pick a classifier model/) });
    expect(await selection.target("codex:gpt-5.5")).toMatchObject({ failureReason: "missing_models" });
  }
});

test("the person's choice stays, also while its model cannot be used", async () => {
  const { ready, selection, settings, status } = await selectionWith({
    codex: gpt("gpt-5-mini"),
    api: [behindKey("api:openai/gpt-5", "openai"), behindKey("api:anthropic/opus", "anthropic")],
  });
  // The pool has no selectedBy, which reads as default, so status may put the ready Codex model in
  // place of this entry.
  settings.set("model-pools.classification", { entries: [{ aiModelId: "gone:model" }] });
  expect((await status()).selection).toMatchObject({ engineId: "codex:gpt-5-mini", selectedBy: "default" });
  // The first is listed as ready but belongs to an API provider the classifier cannot call; the
  // second is not among the listed Codex models.
  for (const refused of ["api:anthropic/opus", "codex:gpt-5.5", "mock"])
    await expect(selection.select(refused)).rejects.toBeInstanceOf(ClassifierChoiceRefused);
  const chosen = { engineId: "api:openai/gpt-5", selectedBy: "person", reasoningLevel: "low" };
  expect(await selection.select("api:openai/gpt-5")).toMatchObject({ selection: chosen });

  delete ready.api;
  expect(await status(true)).toMatchObject({
    selection: chosen,
    availability: { state: "unavailable", reason: "offline", message: "Start api.", recovery: "start" },
  });
  expect(await selection.target("codex:gpt-5.5")).toMatchObject({ failureReason: "classifier_unavailable" });
  // The provider is ready again but without the chosen model, which is reported differently from a
  // provider that is down.
  ready.api = [behindKey("api:groq/other", "groq")];
  expect((await status(true)).availability).toMatchObject({ message: expect.stringContaining("no longer offered") });
});

test("what a local model works on goes to no other one, unless the person chose who helps", async () => {
  const { selection } = await selectionWith({
    codex: gpt("gpt-5-mini"),
    ollama: [local("api:custom-openai/a", 1), local("api:custom-openai/b", 2)],
  });
  const asked = async (engineId?: string) => {
    const answer = await selection.target(engineId);
    return answer.ok ? answer.target.engineId : answer.failureReason;
  };
  expect(await asked("claude-code:opus")).toBe("codex:gpt-5-mini");
  expect(await asked()).toBe("codex:gpt-5-mini");
  expect(await asked("api:custom-openai/b")).toBe("api:custom-openai/b");
  // A missing local model gives a failure and does not fall back to the ready Codex default, which
  // would hand the run's content to another provider.
  expect(await asked("api:custom-openai/gone")).toBe("classifier_unavailable");
  await selection.select("codex:gpt-5-mini");
  expect(await asked("api:custom-openai/b")).toBe("codex:gpt-5-mini");
});

test("while the model that nobody chose can't be used, another ready one stands in, but none that costs money", async () => {
  const { ready, selection, status } = await selectionWith({ ollama: [local("api:custom-openai/a", 1)] });
  const inUse = async () => {
    const { selection: chosen, availability } = await status(true);
    const answer = await selection.target("claude-code:opus");
    // Ties the two entry points together: status and target must agree on the model and on whether
    // it can be used.
    expect(answer.ok).toBe(availability.state === "ready");
    if (answer.ok) expect(answer.target.engineId).toBe(chosen!.engineId);
    return [chosen!.engineId, availability.state];
  };
  expect(await inUse()).toEqual(["api:custom-openai/a", "ready"]);
  const { ollama } = ready;
  delete ready.ollama;
  ready.api = [behindKey("api:openai/gpt-5", "openai")];
  // The API model is ready by now but is not recommended, so the stored default is still reported,
  // as unavailable.
  expect(await inUse()).toEqual(["api:custom-openai/a", "unavailable"]);
  ready.codex = gpt("gpt-5-mini");
  expect(await inUse()).toEqual(["codex:gpt-5-mini", "ready"]);
  ready.ollama = ollama!;
  expect(await inUse()).toEqual(["api:custom-openai/a", "ready"]);
});
