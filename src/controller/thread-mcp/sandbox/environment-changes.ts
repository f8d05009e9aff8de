/*
 * Saves, promotes and discards a thread's own version of a repository's apps file. Each of the
 * three opens the thread's environment, finds the repository, and then checks and stores in one
 * step that waits its turn in the project's queue. Invalid or clashing files end in an HttpError,
 * while a lack of the person's consent comes back as a normal result. After a stored change the
 * thread is reported as changed, outside the queue, and the slower follow-ups such as port checks
 * and image builds come last.
 */
import type { z } from "zod";
import type { Log } from "#lib/log.ts";
import type { environmentConfigDiscardBody, environmentConfigPromoteBody } from "#lib/mcp/tools/environment.ts";
import { environmentConfigSaveBody } from "#lib/mcp/tools/environment.ts";
import type { AppsConfig } from "#sandbox/definition/apps-config.ts";
import { AppsYamlError } from "#sandbox/definition/apps-yaml-error.ts";
import { addsViewApp, DESKTOP_VIEW_APP } from "#sandbox/definition/desktop.ts";
import { parseAppsYamlForSave } from "#sandbox/definition/parse-apps-yaml.ts";
import { previewRootSaveRefusal } from "#sandbox/definition/plan/preview-routes.ts";
import type { AppsYamlRead } from "#sandbox/definition/workspace-apps-yaml.ts";
import { MAX_APPS_YAML_BYTES } from "#sandbox/definition/workspace-apps-yaml.ts";
import { secretSourcesOf } from "#sandbox/secrets/bound-secrets.ts";
import { namesNoItem } from "#sandbox/secrets/one-password-items.ts";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { ProjectEnvironmentConfigs, RepositoryEnvironmentConfig } from "../../storage/environment-configs.ts";
import type { NoConsent, Wish } from "../consent.ts";
import { HttpError, parseBody } from "../host/http-error.ts";
import type { EnvironmentConfig, ThreadEnvironment } from "./environment-config.ts";
import { declaredNames, repositoryNamed, warningsOf } from "./environment-config.ts";
import { shownDiff } from "./shown-diff.ts";

type EnvironmentChangesOptions = {
  environments: EnvironmentConfig;
  store: ProjectEnvironmentConfigs;
  /**
   * Called after the store has been altered, and not for a change that was declined or had nothing
   * to do.
   */
  changed(threadId: string): void;
  /** Whether apps of the thread need ports that its container does not publish. */
  portsPending(threadId: string): Promise<boolean>;
  /** Has the images of the project built anew for its changed apps files; false when it has none. */
  rebuildImages?: ((projectId: string) => Promise<boolean>) | undefined;
  log: Log;
};

/** The apps file of one repository, as the other repositories' names of apps have to differ from it. */
type OtherFile = { dir: string | null; read: AppsYamlRead };

/**
 * Changes the apps files of threads and projects. What is checked against a project's other files is stored before any
 * of them can change.
 */
export class EnvironmentChanges {
  readonly #options: EnvironmentChangesOptions;
  /**
   * Keyed by project id, because names of apps have to be unique across the repositories of a
   * project and its threads share the baselines.
   */
  readonly #projects = new KeyedQueue();

  constructor(options: EnvironmentChangesOptions) {
    this.#options = options;
  }

  /** Keeps a repository's apps file for the thread alone. The person has to agree to each outside secret that is new. */
  async save(
    threadId: string,
    { repo, yaml }: z.infer<typeof environmentConfigSaveBody>,
    missingConsent: (wish: Wish) => NoConsent | null,
  ): Promise<object> {
    const { environments, store, changed, log } = this.#options;
    const environment = await environments.open(threadId);
    const { project, workspace } = environment;
    const { dir, label } = repositoryNamed(project, repo);
    // Parsing and the size limit rest on the document alone, so they come before the queue. The
    // limit counts UTF-8 bytes: a character such as “é” takes two.
    const config = parsed(yaml);
    if (Buffer.byteLength(yaml) > MAX_APPS_YAML_BYTES) throw invalid("the document is larger than 256 KiB");

    // The callback has no await between its checks and the save, so the configs it was handed are
    // still the ones that hold when it stores.
    const missing = await this.#inTurn(environment, (configs) => {
      const others = othersOf(configs, dir, "effective");
      assertUniqueApps(config, others);
      assertPreviewRoot(config, others);
      // Items already named in the project's baselines or this thread's effective files need no
      // new consent, this repository's own included. With A and B known, a file that names B and C
      // asks for C only.
      const known = configs.flatMap(({ baseline, effective }) => [baseline, effective]).flatMap(vaultItemsOf);
      const items = vaultItemsOf({ ok: true, config }).filter((item) => !known.includes(item));
      // A refusal skips the save and leaves the queue as the result, so that the stored file stays
      // as it was. Without new items the person is not asked at all.
      const refused = items.length > 0 ? missingConsent(vaultWish(items)) : null;
      if (!refused) store.save(project.id, workspace.id, dir, yaml);
      return refused;
    });
    if (missing) return { ok: false, repo: label, ...missing };
    changed(threadId);
    // The file is stored by now, so a failure here must not make the save look failed. It counts
    // as no ports pending, and the note then advises a rerun of the setup instead of a rebuild.
    const portsPending = await this.#options.portsPending(threadId).catch((error) => {
      log("Could not tell whether a thread's container publishes the ports of its apps.", error);
      return false;
    });
    // Worked out after the save, so that the remarks are about the thread's files with the new one
    // among them.
    const { warnings, unsupported } = await environments.remarks(environment);
    return {
      ok: true,
      repo: label,
      ...declaredNames(config),
      warnings: warningsOf(warnings, dir, project.repoDirs),
      scope: "workspace",
      note: [
        "Saved a complete workspace-only override in Tarn Local’s database. No apps.yml file was written.",
        "Once verified healthy and usable project-wide, call environment_config_promote with confirmed: true: the window then shows the user what changes and asks whether to make it the project default.",
        portsPending
          ? "This container does not publish the new app ports yet, so those apps would have no preview URL until this run ends: run `sandbox_rebuild` (a new container that publishes them, keeping the workspace and the services' data, runs every setup and launches the apps), then `sandbox_inspect` with its operation_id until it completes."
          : "Apply it with `sandbox_rerun_setup`, then `sandbox_inspect`: it runs every setup again, the changed lists included, and restarts the apps. An app that is already running keeps its old setup until then.",
        ...(unsupported.length > 0
          ? [`Tarn Local does not run these parts of it yet: ${unsupported.join(", ")}.`]
          : []),
      ].join(" "),
    };
  }

  /** Makes the thread's apps file that of the whole project, once the person has seen what changes and agreed. */
  async promote(
    threadId: string,
    { repo, confirmed }: z.infer<typeof environmentConfigPromoteBody>,
    missingConsent: (wish: Wish) => NoConsent | null,
  ): Promise<object> {
    const { environments, store, changed } = this.#options;
    if (!confirmed)
      throw new HttpError(
        400,
        "promotion needs the user's explicit OK — call again with confirmed: true, and the window asks them for it",
      );
    const environment = await environments.open(threadId);
    const { project, workspace } = environment;
    const { dir, label } = repositoryNamed(project, repo);

    const promoted = await this.#inTurn(environment, (configs) => {
      const own = configOf(configs, dir);
      // Null stands for having no override to promote. It is told apart from a missing consent
      // further down.
      if (own.configScope !== "workspace") return null;
      // The stored text goes through the save's schema and the parser once more, so it is checked
      // anew before other threads get it as their default.
      const { yaml } = parseBody(environmentConfigSaveBody, { repo, yaml: own.appsYaml });
      const config = parsed(yaml);
      const baselines = othersOf(configs, dir, "baseline");
      // Two sets of files matter here: new threads will run this file beside the other
      // repositories' baselines, while this thread runs it beside their effective files. A name
      // may be free in one set and taken in the other.
      assertUniqueApps(config, baselines);
      assertUniqueApps(config, othersOf(configs, dir, "effective"));
      assertPreviewRoot(config, baselines);
      // Asked last, so that the person is not bothered with a promotion that the checks above
      // would turn down anyway.
      const missing = missingConsent(promotionOf(label, own.projectAppsYaml ?? "", yaml));
      if (missing) return missing;
      store.promote(project.id, workspace.id, dir);
      // A baseline that is null or only whitespace counts as none, so nothing is reported as
      // replaced.
      return { yaml, config, replacedExistingConfig: Boolean(own.projectAppsYaml?.trim()) };
    });
    if (!promoted)
      return {
        ok: true,
        promoted: false,
        repo: label,
        scope: "project",
        note: "Nothing to promote — this repo has no workspace-only config; the thread is already running the project baseline.",
      };
    // Only the result without consent has a `note`; the one of a finished promotion has none. Its
    // fields are spread last and so supply the note of the answer. Unlike a declined save, this
    // reports ok: true, with promoted: false.
    if ("note" in promoted) return { ok: true, promoted: false, repo: label, scope: "workspace", ...promoted };
    changed(threadId);
    const { yaml, config, replacedExistingConfig } = promoted;
    const { apps, services, tools } = declaredNames(config);
    // The promotion already holds when the images are asked for, and the answer waits for that
    // request. Its failure shows in baseRebuild and does not undo anything.
    return {
      ok: true,
      promoted: true,
      baseRebuild: await this.#rebuildImages(project.id),
      repo: label,
      scope: "project",
      replacedExistingConfig,
      appsYaml: yaml,
      apps,
      services,
      tools,
      note: "Promoted to the project baseline; the workspace override was dropped, so this thread now reads the same config as everyone else. New threads use this baseline. Check baseRebuild for shared image refresh status. Tell the user it is now the project default.",
    };
  }

  /** Has the thread go by the project's apps file again, unless that one can't be used. */
  async discard(threadId: string, { repo }: z.infer<typeof environmentConfigDiscardBody>): Promise<object> {
    const { environments, store, changed } = this.#options;
    const environment = await environments.open(threadId);
    const { project, workspace } = environment;
    const { dir, label } = repositoryNamed(project, repo);

    const { discarded, appsYaml } = await this.#inTurn(environment, (configs) => {
      const { baseline, configScope, projectAppsYaml } = configOf(configs, dir);
      // Without an override the thread already goes by the baseline, so there is nothing to check.
      // With one, the baseline has to fit beside the other repositories' effective files. A
      // baseline that is missing may be returned to, as it has no apps that could clash; one that
      // is there but can't be used keeps the override in place.
      if (configScope === "workspace") {
        if (baseline.ok) assertUniqueApps(baseline.config, othersOf(configs, dir, "effective"), "discard");
        else if (baseline.reason !== "missing")
          throw new HttpError(409, `Kept this thread's config: ${baseline.message}`);
      }
      // The store tells whether there was an override to drop; the report of a change and the note
      // both go by that.
      return { discarded: store.discard(project.id, workspace.id, dir), appsYaml: projectAppsYaml };
    });
    if (discarded) changed(threadId);
    return {
      ok: true,
      discarded,
      appsYaml,
      revertedAdoption: false,
      repo: label,
      scope: "project",
      note: discarded
        ? "Workspace override discarded. Run `sandbox_rerun_setup` to reconcile this sandbox to the project baseline."
        : "No workspace override existed; this repo already uses the project baseline.",
    };
  }

  /** Runs a change once those before it in the project have settled, with what holds then. */
  #inTurn<Result>(
    environment: ThreadEnvironment,
    change: (configs: readonly RepositoryEnvironmentConfig[]) => Result,
  ): Promise<Result> {
    const { environments } = this.#options;
    // The configs are read inside the queued job, not before it, so that a change that had to wait
    // sees what the one before it stored. Reading them earlier would let two saves both take the
    // same app name.
    return this.#projects.run(environment.project.id, async () => change(await environments.configs(environment)));
  }

  /**
   * Gives an entry with "building" when a build was set off, an empty list when there is nothing
   * to build or no way to, and an entry with "error" when the request failed. It does not throw,
   * as the caller's change is already stored.
   */
  async #rebuildImages(projectId: string): Promise<{ nodeId: "local"; action: "building" | "error" }[]> {
    const { rebuildImages, log } = this.#options;
    try {
      return (await rebuildImages?.(projectId)) ? [{ nodeId: "local", action: "building" }] : [];
    } catch (error) {
      log("Could not have the images of a project built for its new apps file.", error);
      return [{ nodeId: "local", action: "error" }];
    }
  }
}

function promotionOf(repository: string, before: string, after: string): Wish {
  return {
    prompt: `The agent asks to make this thread’s apps file of ${repository} the project’s default. Should every new thread start with it?`,
    yes: "Make it the default",
    no: "Keep it in this thread",
    changes: shownDiff(before, after),
  };
}

/** What an apps file gets from the project's 1Password vault. */
function vaultItemsOf(read: { ok: true; config: AppsConfig } | { ok: false }): string[] {
  // A file that can't be read counts as naming no items, so what it may hold is not taken as
  // known.
  if (!read.ok) return [];
  const items = secretSourcesOf(read).map(({ binding }) => binding.item);
  // Several variables may come from one item, which the person should be asked about once.
  return [...new Set(items)].filter((item) => !namesNoItem(item));
}

function vaultWish(items: readonly string[]): Wish {
  // Runs of whitespace become one space, so a name with line breaks can't spread the question over
  // several lines.
  const named = items.map((item) => `“${item.replaceAll(/\s+/g, " ")}”`).join(", ");
  return {
    prompt: `The agent asks for what your 1Password vault holds under ${named}. Should it get that in this thread?`,
    yes: "Give it to this thread",
    no: "Keep it from the agent",
    changes: "The thread’s apps get the values as variables, and the agent can read them there.",
  };
}

const invalid = (problem: string) => new HttpError(400, `invalid tarn.apps.yml — ${problem}`);

function parsed(yaml: string): AppsConfig {
  try {
    // Only what is wrong with the document turns into a 400; other errors pass through unchanged.
    return parseAppsYamlForSave(yaml);
  } catch (error) {
    throw error instanceof AppsYamlError ? invalid(error.message) : error;
  }
}

function configOf(configs: readonly RepositoryEnvironmentConfig[], dir: string | null): RepositoryEnvironmentConfig {
  // Relies on the configs having an entry for the folder that repositoryNamed gave; null is the
  // folder of the project's own repository.
  return configs.find((config) => config.dir === dir)!;
}

function othersOf(
  configs: readonly RepositoryEnvironmentConfig[],
  own: string | null,
  which: "baseline" | "effective",
): OtherFile[] {
  return configs.filter(({ dir }) => dir !== own).map((config) => ({ dir: config.dir, read: config[which] }));
}

/** Declines names that another repository has. The app that shows the one screen is nobody's, so it can't clash. */
function assertUniqueApps(config: AppsConfig, others: readonly OtherFile[], change?: "discard"): void {
  for (const { dir, read } of others) {
    // An unreadable file has no names to compare with, so it does not hold up changes to the other
    // repositories.
    if (!read.ok) continue;
    // The name is shared only if both files add the view app. An app that merely bears this name
    // in one of them still clashes.
    const isShared = (name: string) => name === DESKTOP_VIEW_APP && addsViewApp(config) && addsViewApp(read.config);
    // Stops at the first clash. If this file has "web" and "api" and the folder "admin" also has
    // "api", the message is: App "api" is already defined in admin.
    const taken = config.apps.find(({ name }) => !isShared(name) && read.config.apps.some((app) => app.name === name));
    if (!taken) continue;
    const place = dir ?? ".";
    const clash =
      change === "discard"
        ? `Kept this thread's config: the project config for this repository defines app "${taken.name}", which this thread runs from ${place}.`
        : `App "${taken.name}" is already defined in ${place}.`;
    throw new HttpError(409, `${clash} Rename one app so each app name is unique in this project.`);
  }
}

function assertPreviewRoot({ apps }: AppsConfig, others: readonly OtherFile[]): void {
  const ofOthers = others.flatMap(({ read }) => (read.ok ? read.config.apps : []));
  // The refusal is about this file's apps, but is judged against those of the whole project, this
  // file's included.
  const refusal = previewRootSaveRefusal(apps, [...ofOthers, ...apps]);
  if (refusal) throw invalid(refusal);
}
