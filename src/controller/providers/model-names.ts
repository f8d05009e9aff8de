import { z } from "zod";
import type { NamedModel } from "#lib/ai-models/catalog-rules.ts";
import { claudeCatalogModelId } from "#lib/ai-models/catalog-rules.ts";
import { claudeAliasModel, claudeModelLabel, ollamaModelName } from "#lib/ai-models/names.ts";
import type { Log } from "#lib/log.ts";
import type { Settings } from "../storage/settings.ts";
import type { ProviderModel } from "./provider-module.ts";

/** Where the names of models come from. */
export type ModelNames = {
  catalog(): readonly NamedModel[];
  openWeights(): Readonly<Record<string, string>>;
  /** The model that Claude Code last ran for an alias, or null when it ran none yet. */
  claudeAlias(alias: string): string | null;
};

export const NO_MODEL_NAMES: ModelNames = { catalog: () => [], openWeights: () => ({}), claudeAlias: () => null };

/** Gives a picker's row the name and the search words of its model. */
export function nameModelOption(option: ProviderModel, names: ModelNames): ProviderModel {
  const { provider, modelId, subscription } = option;
  const payer = subscription ? "subscription" : "api key";
  switch (provider) {
    case "claude-code": {
      const model = claudeCatalogModelId(claudeModelFor(modelId, names, option.cliModel));
      const label = claudeModelLabel(model, names.catalog());
      const { runsModel: _, ...rest } = option;
      return {
        ...rest,
        label,
        searchText: `${label} claude code ${modelId} ${payer}`.toLowerCase(),
        ...(model !== modelId && { runsModel: model }),
      };
    }
    case "codex": {
      const label = codexModelLabel(modelId, names.catalog());
      return { ...option, label, searchText: `${label} codex openai ${modelId} ${payer}`.toLowerCase() };
    }
    case "custom-openai": {
      const name = ollamaModelName(modelId, names.openWeights());
      const label = name ? `${name} · ${modelId}` : modelId;
      return { ...option, label, searchText: `${name ?? ""} ${option.searchText}`.toLowerCase().trim() };
    }
    default:
      return option;
  }
}

export function codexModelLabel(model: string, catalog: readonly NamedModel[]): string {
  const known = catalog.find(({ provider, modelId }) => provider === "openai" && modelId === model);
  return known?.label ?? `Codex · ${model}`;
}

/** The model that an alias of Claude Code runs, as well as it is known. */
function claudeModelFor(alias: string, names: ModelNames, cliModel: string | undefined): string {
  return names.claudeAlias(alias) ?? cliModel ?? claudeAliasModel(alias, names.catalog())?.modelId ?? alias;
}

const CLAUDE_ALIAS_KEY = "provider.claude.aliasModels";
const aliasRecords = z
  .record(z.string(), z.object({ model: z.string().min(1), cliVersion: z.string().nullable(), at: z.string() }))
  .catch({});

type LocalModelNamesOptions = {
  settings: Pick<Settings, "get" | "set">;
  catalog(): readonly NamedModel[];
  openWeights(): Readonly<Record<string, string>>;
  /** The installed version of Claude Code, when it is known. */
  claudeVersion(): string | null;
  log: Log;
};

/** Names models by the public catalog, and remembers which model Claude Code ran for each alias. */
export class LocalModelNames implements ModelNames {
  readonly catalog: ModelNames["catalog"];
  readonly openWeights: ModelNames["openWeights"];
  readonly #options: LocalModelNamesOptions;

  constructor(options: LocalModelNamesOptions) {
    this.#options = options;
    this.catalog = options.catalog;
    this.openWeights = options.openWeights;
  }

  claudeAlias(alias: string): string | null {
    const record = this.#records()[alias];
    const version = this.#options.claudeVersion();
    // Another version may run another model.
    return record && (version === null || record.cliVersion === version) ? record.model : null;
  }

  /** Remembers the model that a run on an alias turned out to use. */
  observeClaude(alias: string, model: string): void {
    if (!/^[a-z]+$/.test(alias) || !/^claude-[a-z\d.[\]-]+$/i.test(model)) return;
    const { settings, log } = this.#options;
    const cliVersion = this.#options.claudeVersion();
    const records = this.#records();
    if (records[alias]?.model === model && records[alias].cliVersion === cliVersion) return;
    try {
      const record = { model, cliVersion, at: new Date().toISOString() };
      settings.set(CLAUDE_ALIAS_KEY, { ...records, [alias]: record });
    } catch (error) {
      log("Could not record the model a Claude Code alias ran.", error);
    }
  }

  #records(): z.infer<typeof aliasRecords> {
    try {
      return aliasRecords.parse(this.#options.settings.get(CLAUDE_ALIAS_KEY));
    } catch {
      return {}; // Names are found without them.
    }
  }
}
