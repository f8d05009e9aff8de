/*
 * Installs, removes and offers the `tarn` command, and tells the person how it went. Each
 * operation builds a fresh input from the person's PATH, has the planner decide on folders and
 * rights, and then acts on that plan, either directly or through an administrator's shell command.
 * `#place` reports its own failures, so its callers only stop; `#remove` stays silent, so that
 * `uninstall` can sum up several links in one message.
 */
import { rmSync } from "node:fs";
import { dirname } from "node:path";
import { personPath } from "#lib/agent-engines/login-shell.ts";
import type { Platform } from "#platform/types.ts";
import {
  type InstallPlan,
  type LinkPlan,
  type PlanInput,
  planInstall,
  planUninstall,
  probeDir,
} from "./command-plan.ts";
import { adminLinkCommand, adminRemoveCommand, linkUnprivileged, quoted, runAsAdmin } from "./place-link.ts";

const NEW_TERMINAL = "Open a new terminal and run `tarn`.";
/** A Mac runs what was just downloaded from a place that is gone once it ends, until it is moved. */
const PASSING_PLACE = "/AppTranslocation/";
const BY_HAND = "To add it yourself, run in a terminal:";

export type TerminalCommandOptions = {
  /** The program in the application that the command starts. */
  launcher: string;
  home: string;
  /** Main's own environment. */
  env: NodeJS.ProcessEnv;
  message: Platform["message"];
  /** Take the place of what this Mac has. */
  probe?: PlanInput["probe"];
  runAsAdmin?: typeof runAsAdmin;
};

/** Whether the person was asked once if they want the command. */
export type CommandOffer = { offered(): Promise<boolean>; markOffered(): Promise<unknown> };

/**
 * Leaves out the buttons, which `#tell` adds.
 */
type Notice = Pick<Parameters<Platform["message"]>[0], "type" | "message" | "detail">;

/** The command `tarn` in the person's terminals: a link to the application's launcher. */
export class TerminalCommand {
  readonly #options: TerminalCommandOptions;
  readonly #runAsAdmin: typeof runAsAdmin;

  constructor(options: TerminalCommandOptions) {
    this.#options = options;
    this.#runAsAdmin = options.runAsAdmin ?? runAsAdmin;
  }

  /**
   * The person has seen a message for each of these results; for "cancelled" it was the question
   * itself.
   */
  async install(): Promise<"manual" | "already" | "cancelled" | "failed" | "installed"> {
    const { launcher, message } = this.#options;
    // Comes before any planning, as a link to such a place would soon lead nowhere.
    if (launcher.includes(PASSING_PLACE)) {
      const detail = "Move it to the Applications folder in the Finder, open it there, and try again.";
      await this.#tell({ type: "info", message: "Tarnwick runs from a place that will be gone.", detail });
      return "failed";
    }
    const plan = planInstall(await this.#planInput());
    if (plan.action === "manual") {
      const detail = `Run these in a terminal, then open a new one:\n\n${this.#byHand}`;
      await this.#tell({ type: "info", message: "No folder on your PATH can take the tarn command.", detail });
      return "manual";
    }
    const place = `${plan.link} → ${launcher}${shadowNote(plan)}`;
    if (plan.action === "none") {
      await this.#tell({ type: "info", message: "The tarn command is installed.", detail: place });
      return "already";
    }
    // Return and Escape both mean "Cancel" here, as `default` and `cancel` are 1, so the other
    // program is replaced only on a deliberate choice.
    if (plan.action === "conflict") {
      const answer = await message({
        type: "warning",
        message: `${plan.link} already exists.`,
        detail: `It is ${plan.existing}. Replace it with Tarnwick’s tarn command?`,
        buttons: ["Replace", "Cancel"],
        default: 1,
        cancel: 1,
      });
      if (answer !== 0) return "cancelled";
    }
    // A confirmed conflict goes the same way as a plain link, since `#place` needs only `admin`
    // and `link`.
    if (!(await this.#place(plan))) return "failed";
    const detail = `${NEW_TERMINAL}\n\n${place}`;
    await this.#tell({ type: "info", message: "Installed the tarn command.", detail });
    return "installed";
  }

  async uninstall(): Promise<"none" | "failed" | "removed"> {
    const { remove, kept } = planUninstall(await this.#planInput());
    const left = kept.length > 0 ? `Left alone (not Tarnwick’s): ${kept.join(", ")}` : "";
    if (remove.length === 0) {
      await this.#tell({ type: "info", message: "The tarn command is not installed.", detail: left });
      return "none";
    }
    const removed: string[] = [];
    const failed: string[] = [];
    // One after the other, so that two password prompts never stand side by side. A link that
    // stays does not keep the next from being tried.
    for (const entry of remove) ((await this.#remove(entry)) ? removed : failed).push(entry.link);
    const detail = [removed.length > 0 ? `Removed: ${removed.join(", ")}` : "", left].filter(Boolean).join("\n\n");
    // One link left behind makes the whole result "failed"; those that did go are still listed in
    // the detail.
    if (failed.length > 0) {
      await this.#tell({ type: "warning", message: `Could not remove ${failed.join(", ")}.`, detail });
      return "failed";
    }
    await this.#tell({ type: "info", message: "Removed the tarn command.", detail });
    return "removed";
  }

  /** Asks once whether the person wants the command, and mends its link after the application was moved. */
  async offer({ offered, markOffered }: CommandOffer): Promise<void> {
    const { launcher, message } = this.#options;
    // Returns without marking the offer, so that it can be made later from a lasting place.
    if (launcher.includes(PASSING_PLACE)) return;
    const plan = planInstall(await this.#planInput());
    const replaced = plan.action === "link" ? plan.replaces : null;
    // Mends only what is surely broken and needs no password. A link to another copy that still
    // exists is not dangling and stays as it is.
    if (plan.action === "link" && !plan.admin && replaced?.kind === "link" && replaced.dangling) {
      // Calls `linkUnprivileged` and not `#place`, which would show a message on failure that
      // nobody asked for.
      try {
        linkUnprivileged(plan.link, launcher);
      } catch {} // The command was broken before.
      return;
    }
    if (await offered()) return;
    // Before the question, so that nothing can make it come twice.
    await markOffered();
    // Nothing to ask when the command is there, when another program has its name, when no folder
    // fits, or when a link of ours already stands. The offer counts as made all the same.
    if (plan.action !== "link" || replaced) return;
    const password = plan.admin ? " (macOS asks for your password)" : "";
    const answer = await message({
      type: "question",
      message: "Use Tarnwick in a terminal too?",
      detail: `The tarn command opens the folder you are in as a project, for Tarnwick’s agents to work on. It goes in ${dirname(plan.link)}${password}. You can add or remove it later in the Tarnwick menu.`,
      buttons: ["Install tarn", "Not Now"],
      default: 0,
      cancel: 1,
    });
    if (answer !== 0 || !(await this.#place(plan))) return;
    const detail = `${NEW_TERMINAL}${shadowNote(plan)}`;
    await this.#tell({ type: "info", message: "Installed the tarn command.", detail });
  }

  /**
   * The PATH comes from `personPath` and not straight from `env`, because the plan is about what a
   * new terminal finds.
   */
  async #planInput(): Promise<PlanInput> {
    const { env, home, launcher, probe = probeDir } = this.#options;
    return { path: await personPath(env), home, launcher, probe };
  }

  /**
   * True once the link stands. On false the person has already been told, with the steps to do it
   * by hand.
   */
  async #place({ admin, link }: Pick<LinkPlan, "admin" | "link">): Promise<boolean> {
    const { launcher } = this.#options;
    const folder = dirname(link);
    if (admin) {
      const prompt = `Tarnwick wants to add the tarn command to ${folder}.`;
      const isPlaced = await this.#runAsAdmin(adminLinkCommand(link, launcher), prompt);
      const detail = `${BY_HAND}\n\n${this.#byHand}`;
      // `runAsAdmin` gives false both for a refused password and for a failed command, so the
      // message names no cause.
      if (!isPlaced) await this.#tell({ type: "info", message: "The tarn command was not installed.", detail });
      return isPlaced;
    }
    try {
      linkUnprivileged(link, launcher);
      return true;
    } catch (error) {
      const detail = `${(error as Error).message}\n\n${BY_HAND}\n\n${this.#byHand}`;
      await this.#tell({ type: "error", message: `Could not install the tarn command in ${folder}.`, detail });
      return false;
    }
  }

  async #remove({ admin, link }: { admin: boolean; link: string }): Promise<boolean> {
    const prompt = `Tarnwick wants to remove the tarn command from ${dirname(link)}.`;
    if (admin) return this.#runAsAdmin(adminRemoveCommand(link), prompt);
    try {
      // With `force` a link that has vanished in the meantime counts as removed. Only the link
      // goes, not the launcher it leads to.
      rmSync(link, { force: true });
      return true;
    } catch {
      return false;
    }
  }

  /**
   * Uses a folder in the person's home, so no administrator is needed. The single quotes around
   * the `export` line keep `$HOME` and `$PATH` as they are, to be filled in when the profile is
   * read and not when it is written.
   */
  get #byHand(): string {
    return [
      "mkdir -p ~/.local/bin",
      `ln -sf ${quoted(this.#options.launcher)} ~/.local/bin/tarn`,
      `echo 'export PATH="$HOME/.local/bin:$PATH"' >> ~/.zprofile`,
    ].join("\n");
  }

  /**
   * An empty `detail` is left out altogether, as spreading an empty string adds nothing.
   * `uninstall` relies on this when it has nothing to list.
   */
  async #tell({ detail, ...notice }: Notice): Promise<void> {
    await this.#options.message({ ...notice, ...(detail && { detail }), buttons: ["OK"], default: 0, cancel: 0 });
  }
}

/**
 * Starts with a blank line so that it can be appended to any detail, and is empty when no other
 * program comes first.
 */
function shadowNote(plan: Exclude<InstallPlan, { action: "manual" }>): string {
  if (!plan.shadowedBy) return "";
  return `\n\n${plan.shadowedBy} comes first on your PATH, so a new terminal runs that one instead. Remove it, or run tarn by its full path.`;
}
