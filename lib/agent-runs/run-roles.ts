/*
 * Decides which models help a run's lead, as explorer, implementer, advisor or named worker, and
 * describes each to the engine. The caller supplies a gate that tells whether a model can run now;
 * a refusal or an error from it leads to a fallback, a skipped advisor or a shorter list, not to a
 * failed run. `resolveLocalRunRoles` fills the team from the thread's settings, while
 * `localWorkerModels` offers a command-line lead the ready models. Both also return the gates'
 * ready answers for the models that the run needs besides the lead's.
 */
import type { LocalModelOption } from "#ipc/provider.ts";
import type { RoleDescriptor } from "#lib/agent-engines/run-payload.ts";
import { modelTokenLimits } from "#lib/ai-models/model-row.ts";
import type { Log } from "#lib/log.ts";
import { runEngineFamily } from "#shared/engines/engine-id.ts";
import { given } from "#shared/events/given.ts";
import type { ThreadRunSettings } from "#shared/product/run-settings.ts";
import { type LocalModel, parseLocalModel } from "./local-model.ts";
import { engineMaxParallelImplementers, engineOrchestrationStrategy } from "./system-prompt/run-strategy.ts";

/** Whether a model can run on this machine now. */
export type RoleGate<Ready extends ReadyGate = ReadyGate> = Ready | { ok: false; message: string };
export type ReadyGate = {
  ok: true;
  provider: string;
  option: { modelId: string };
  /**
   * The keys are model names as `parseLocalModel` gives them in `model`.
   */
  runtime: { localModels?: Record<string, { contextWindow: number; vision: boolean }> };
};
type AskGate<Ready extends ReadyGate> = (engineId: string) => Promise<RoleGate<Ready>>;

/** What the engine is told of its team. */
export type RoleInput = {
  orchestrationStrategy?: "balanced" | "delegated" | "guide";
  subagent?: RoleDescriptor;
  implementerSubagent?: RoleDescriptor;
  /**
   * Set only together with `implementerSubagent`.
   */
  maxParallelImplementers?: number;
  advisor?: RoleDescriptor;
  /**
   * Takes the place of `advisor` when one was asked for but cannot be had.
   */
  advisorUnavailable?: { reason: string; engineId: string };
  workerModels?: WorkerModel[];
  agentDefinitions?: unknown[];
};

/**
 * An enabled advisor leaves two entries: "requested", then either "skipped" or "resolved". The
 * first carries the model that was pinned, the second the one that was chosen, and these differ
 * when the pin cannot be parsed.
 */
export type AdvisorLifecycleEntry = {
  state: "requested" | "skipped" | "resolved";
  engineId?: string;
  reason?: "model-not-ready" | "engine-unsupported";
};

export type RunRoles<Ready extends ReadyGate = ReadyGate> = {
  input: RoleInput;
  /** The models, other than the lead's, that the run will need. */
  workers: Ready[];
  advisorLifecycle: AdvisorLifecycleEntry[];
};

/** A model that the lead may name for a worker. */
export type WorkerModel = {
  engineId: string;
  /**
   * The name in the option list; `aliases` holds the other names of the same model, without this
   * one.
   */
  label: string;
  aliases?: string[];
  family: LocalModel["family"];
  descriptor: RoleDescriptor;
};

/**
 * All descriptors share this one object, so it must not be changed in place.
 */
const PROVIDER_DEFAULT_REASONING = { requested: "auto", effective: null, resolution: "provider-default" };
const LOCAL_PROVIDER = "custom-openai";

type TeamRole = "explorer" | "implementer";

/** There is no guide in this application: a thread that was set to one runs directly. */
export function localRunSettings<Settings extends ThreadRunSettings | null | undefined>(settings: Settings): Settings {
  // Settings without a guide come back as the same object; otherwise a copy is made and the stored
  // settings stay as they were.
  if (settings?.orchestration?.strategy !== "guide") return settings;
  return { ...settings, orchestration: { ...settings.orchestration, strategy: "direct" } };
}

/** The model that the person chose for a role, if any. */
export function pinnedRoleModel(settings: ThreadRunSettings | null | undefined, role: TeamRole): string | null {
  const { orchestration } = settings ?? {};
  // A delegated run has one model for both roles, an orchestrated one may have a model for each.
  // An empty string counts as no choice.
  if (orchestration?.strategy === "delegated") return orchestration.delegateModel || null;
  if (orchestration?.strategy === "orchestrated") return orchestration.roleModels?.[role] || null;
  return null;
}

/** Decides on which models a run's helpers work. One that cannot run now never fails the run. */
export async function resolveLocalRunRoles<Ready extends ReadyGate>({
  leadEngineId,
  installationId,
  settings: stored,
  gate,
  log,
}: {
  leadEngineId: string;
  installationId: string;
  settings: ThreadRunSettings | null | undefined;
  gate: AskGate<Ready>;
  log: Log;
}): Promise<RunRoles<Ready>> {
  // This has to precede all reading of the strategy, or a stored "guide" would reach the engine.
  const settings = localRunSettings(stored);
  const roles: RunRoles<Ready> = { input: {}, workers: [], advisorLifecycle: [] };
  const ask = askedOnce(gate);
  const lead = parseLocalModel(leadEngineId);
  // Comparing by identity is enough because `ask` gives the same answer object for the same model.
  // A model pinned as both explorer and advisor is thus listed once.
  const enlist = (worker: Ready) => {
    if (!roles.workers.includes(worker)) roles.workers.push(worker);
  };

  const strategy = engineOrchestrationStrategy(settings);
  // Leads of the "api" family get no subagents here, though they may still get an advisor below.
  if (strategy && runEngineFamily(leadEngineId) !== "api") {
    roles.input.orchestrationStrategy = strategy;
    for (const role of ["explorer", "implementer"] as const) {
      // The lead's own model is the default for each role. If the lead cannot be parsed, the role
      // stays empty unless its pin can run.
      let descriptor = lead && localRoleDescriptor(lead, installationId);
      const pin = pinnedRoleModel(settings, role);
      // A pin on the lead's own model needs no question, as the default already describes it, and
      // it must not be listed among the workers.
      if (pin && pin !== leadEngineId) {
        const answer = await ask(pin);
        const model = parseLocalModel(pin);
        // Both must hold: a model may be ready and still have an id that cannot be turned into a
        // descriptor. In either failing case the default stays.
        if (answer.ok && model) {
          descriptor = localRoleDescriptor(model, installationId, answer);
          enlist(answer);
        } else {
          const why = answer.ok ? "not a model Tarn Local dispatches" : answer.message;
          log(`The ${role} model ${pin} cannot run on this Mac now (${why}); ${role}s use the run's own model.`);
        }
      }
      if (descriptor) roles.input[role === "explorer" ? "subagent" : "implementerSubagent"] = descriptor;
    }
    if (roles.input.implementerSubagent) roles.input.maxParallelImplementers = engineMaxParallelImplementers(settings);
  }

  if (settings?.advisor?.enabled) {
    const pin = settings.advisor.modelId || undefined;
    roles.advisorLifecycle.push({ state: "requested", ...given({ engineId: pin }) });
    // A missing or unparsable pin falls back to the lead's model.
    const chosen = pin && parseLocalModel(pin) ? pin : leadEngineId;
    const model = parseLocalModel(chosen);
    // The lead is not asked about, and a null answer also keeps it out of the workers.
    const answer = chosen === leadEngineId ? null : await ask(chosen);
    const skip = (reason: "model-not-ready" | "engine-unsupported") => {
      roles.advisorLifecycle.push({ state: "skipped", engineId: chosen, reason });
      roles.input.advisorUnavailable = { reason, engineId: chosen };
    };
    if (answer && !answer.ok) {
      log(
        `The advisor model ${chosen} cannot run on this Mac now (${answer.message}); the run goes on without an advisor.`,
      );
      // A model that is not ready is reported before one that cannot be parsed. The latter can
      // only be the lead here, since a pin is chosen only if it parses.
      skip("model-not-ready");
    } else if (!model) skip("engine-unsupported");
    else {
      if (answer) enlist(answer);
      roles.advisorLifecycle.push({ state: "resolved", engineId: chosen });
      roles.input.advisor = localAdvisorDescriptor(model, installationId, settings.advisor.inspectCode ?? false);
    }
  }
  return roles;
}

/** The same roles for a run whose workspace cannot take the work of several writers. */
export function withoutImplementers<Roles extends RunRoles>(roles: Roles): Roles {
  // The limit goes with the implementer, since it means nothing alone. The roles passed in are not
  // changed.
  const { implementerSubagent: _, maxParallelImplementers: __, ...input } = roles.input;
  return { ...roles, input };
}

/** Lists the ready local models that a command-line lead may hand work to. */
export async function localWorkerModels<Ready extends ReadyGate>({
  leadEngineId,
  installationId,
  options,
  gate,
}: {
  leadEngineId: string;
  installationId: string;
  options: readonly LocalModelOption[];
  gate: AskGate<Ready>;
}): Promise<{ models: WorkerModel[]; workers: Ready[] }> {
  const leadFamily = runEngineFamily(leadEngineId);
  const models: WorkerModel[] = [];
  // Holds one answer for each family other than the lead's. The first ready option of a family is
  // asked about, and its answer stands for all models of that family.
  const gates = new Map<string, RoleGate<Ready>>();
  // Leads of these families are offered no workers, and the gate is not asked at all.
  if (leadFamily === "api" || leadFamily === "mock") return { models, workers: [] };

  for (const option of options) {
    const model = option.availability.state === "ready" ? parseLocalModel(option.value) : null;
    if (!model) continue;
    const { family } = model;
    if (family !== leadFamily && !gates.has(family)) gates.set(family, await answered(gate, option.value));
    // Undefined for the lead's own family, whose models are listed without a question and without
    // token limits.
    const answer = gates.get(family);
    if (answer && !answer.ok) continue;
    // With label "Fast", `modelId` "m-8b" and `runsModel` "m-8b", the set leaves one alias,
    // "m-8b". A name equal to the label is dropped.
    const names = [option.modelId, option.runsModel].filter((name) => name && name !== option.label) as string[];
    const aliases = [...new Set(names)];
    models.push({
      engineId: option.value,
      label: option.label,
      ...(aliases.length > 0 && { aliases }),
      family,
      descriptor: localRoleDescriptor(model, installationId, answer),
    });
  }
  // At most one gate for each family, not one for each listed model.
  return { models, workers: [...gates.values()].filter((answer) => answer.ok) };
}

/**
 * Token limits are added only for an "api" model whose name the gate's runtime lists. Without a
 * gate the descriptor has none.
 */
function localRoleDescriptor(model: LocalModel, installationId: string, gate?: ReadyGate): RoleDescriptor {
  const descriptor = roleModel(model, installationId);
  const limits = gate?.runtime.localModels?.[model.model];
  if (model.family !== "api" || !limits) return descriptor;
  return { ...descriptor, modelLimits: modelTokenLimits({ limit: { context: limits.contextWindow } }) };
}

function localAdvisorDescriptor(model: LocalModel, installationId: string, inspectCode: boolean): RoleDescriptor {
  const provider = model.family === "api" ? LOCAL_PROVIDER : model.family;
  // The provider is set after the spread because the descriptor of a command-line model has none;
  // its family serves as one here.
  return { ...roleModel(model, installationId), provider, inspectCode };
}

/**
 * The installation's id goes only into command-line descriptors, as the node they run on.
 */
function roleModel({ family, engineId, model }: LocalModel, installationId: string): RoleDescriptor {
  const reasoning = PROVIDER_DEFAULT_REASONING;
  if (family === "api")
    return {
      kind: "api",
      engineId,
      model,
      provider: LOCAL_PROVIDER,
      credentialKind: "desktop-local",
      reasoning,
    };
  return { kind: "cli", engineId, model, cliEngine: family, nodeId: installationId, reasoning };
}

/** Asks about each model once, also when it serves several roles. */
function askedOnce<Ready extends ReadyGate>(gate: AskGate<Ready>): AskGate<Ready> {
  // Promises are kept, not finished answers, so a second question asked while the first is pending
  // shares it too.
  const answers = new Map<string, Promise<RoleGate<Ready>>>();
  return (engineId) => {
    const known = answers.get(engineId) ?? answered(gate, engineId);
    answers.set(engineId, known);
    return known;
  };
}

async function answered<Ready extends ReadyGate>(gate: AskGate<Ready>, engineId: string): Promise<RoleGate<Ready>> {
  try {
    // The await is needed here: a bare return would let a rejected gate slip past the catch.
    return await gate(engineId);
  } catch (error) {
    return { ok: false, message: error instanceof Error ? error.message : String(error) };
  }
}
