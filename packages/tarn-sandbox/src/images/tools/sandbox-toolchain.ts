import { randomUUID } from "node:crypto";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { ContainerTarget, DockerOptions, DockerResult, DockerRunner } from "../../adapters/docker/runner.ts";
import { kindOf } from "../../failure-text.ts";
import { sandboxFile } from "../../sandbox-file.ts";
import { toolsInstallScript } from "./install-script.ts";
import { isL1ToolSpec, isRootCommandSpec, orderToolSpecs, toolSpecLabel, toolSpecToken } from "./tool-entries.ts";

const CHECK_MS = 20_000;
const STOP_MS = 30_000;
const INSTALL_TIMEOUT_MS = 10 * 60_000;
/** What the install has to end by itself before its Docker command is given up. */
const INSTALL_HOST_GRACE_MS = 60_000;
const OUTPUT_BYTES = 64 * 1_024;
const MAX_DETAIL = 600;
/** Marks the processes of an install, so that they can be found again. */
const INSTALL_TAG_ENV = "TARN_TOOLS_INSTALL";

const TOOLCHAIN_CHECK_SCRIPT = sandboxFile("images/tools/toolchain-check.sh");
const TOOLCHAIN_INSTALL_SCRIPT = sandboxFile("images/tools/toolchain-install.sh");
const TOOLCHAIN_STOP_SCRIPT = sandboxFile("images/tools/toolchain-stop.sh");
const INSTALL_NEEDED = 3;
const FAILED_BEFORE = 4;
const OUT_OF_TIME = 21;
const FAILED = 20;

/** Which tools a container holds now. */
export type ToolchainResult =
  | { state: "none" }
  | { state: "current" | "installed"; tools: string[] }
  | { state: "failed"; tools: string[]; reason: string };

type SandboxToolchainOptions = {
  docker: DockerRunner;
  log(message: string): void;
  installTimeoutMs?: number;
  installScript?: (tools: readonly string[]) => string;
};

type InstallOptions = { again?: boolean; onWork?(): void };

/** The entries that can be installed, in their order, and those that cannot. */
export function toolchainSpec(wanted: readonly string[]): { tools: string[]; invalid: string[] } {
  const entries = wanted.map((entry) => (isRootCommandSpec(entry) ? entry : entry.trim())).filter(Boolean);
  const isValid = (entry: string) => isRootCommandSpec(entry) || isL1ToolSpec(entry);
  const ordered = orderToolSpecs(entries);
  return { tools: ordered.filter(isValid), invalid: ordered.filter((entry) => !isValid(entry)) };
}

/** Names exactly these tools where a container or an image says what it holds. */
export function toolSpecOf(tools: readonly string[]): string {
  return tools.map(toolSpecToken).join(" ");
}

/** Brings the tools that a project declares into containers whose image does not hold them. */
export class SandboxToolchain {
  readonly #options: SandboxToolchainOptions;
  readonly #work = new KeyedQueue();
  /** The tags of installs that may still run, by container. */
  readonly #unsettled = new Map<string, string>();

  constructor(options: SandboxToolchainOptions) {
    this.#options = options;
  }

  /**
   * Makes sure that the container holds these tools. Those that could not be installed there are tried again only with
   * `again`. It never fails: a run goes on without them.
   */
  ensure(target: ContainerTarget, wanted: readonly string[], options: InstallOptions = {}): Promise<ToolchainResult> {
    return this.#work.run(target.container, () => this.#ensure(target, wanted, options));
  }

  async #ensure(
    target: ContainerTarget,
    wanted: readonly string[],
    { again = false, onWork }: InstallOptions,
  ): Promise<ToolchainResult> {
    const { log } = this.#options;
    const { tools, invalid } = toolchainSpec(wanted);
    const failed = (reason: string): ToolchainResult =>
      tools.length > 0 ? { state: "failed", tools, reason } : { state: "none" };
    const cannotCheck = (how: string) => log(`Could not check the project's tools in ${target.container} (${how}).`);

    const tag = this.#unsettled.get(target.container);
    if (tag !== undefined && !(await this.#stop(target, tag)))
      return failed("An earlier install of the project’s tools may still be running in the workspace container.");

    let code: number;
    let stdout: string;
    try {
      const args = [toolSpecOf(tools), ...(again ? ["again"] : [])];
      ({ code, stdout } = await this.#run(target, TOOLCHAIN_CHECK_SCRIPT, args, { timeoutMs: CHECK_MS }));
    } catch (error) {
      cannotCheck(kindOf(error));
      return failed("Could not reach the workspace container to check the project’s tools.");
    }
    if (invalid.length > 0) log(`Skipped ${invalid.length} tool name(s) that are not Nix attribute paths.`);
    if (code === 0) return tools.length > 0 ? { state: "current", tools } : { state: "none" };
    if (code === FAILED_BEFORE) {
      const [ended, ...lines] = stdout.split("\n");
      return failed(this.#problem(tools, Number(ended), lines));
    }
    if (code !== INSTALL_NEEDED || tools.length === 0) {
      cannotCheck(`exit ${code}`);
      return failed("Could not check the project’s tools in the workspace container.");
    }
    onWork?.();
    const problem = await this.#install(target, tools);
    return problem === null ? { state: "installed", tools } : { state: "failed", tools, reason: problem };
  }

  /** Gives what went wrong, or null. */
  async #install(target: ContainerTarget, tools: string[]): Promise<string | null> {
    const { log, installScript = toolsInstallScript, installTimeoutMs = INSTALL_TIMEOUT_MS } = this.#options;
    const tag = randomUUID();
    const tell = (how: string) => log(`Could not install the project's tools in ${target.container} (${how}).`);
    let result: DockerResult;
    try {
      const args = [toolSpecOf(tools), installScript(tools), String(this.#seconds)];
      result = await this.#run(target, TOOLCHAIN_INSTALL_SCRIPT, args, {
        timeoutMs: installTimeoutMs + INSTALL_HOST_GRACE_MS,
        tag,
      });
    } catch (error) {
      tell(kindOf(error));
      // Its Docker command is gone, but not what that began.
      this.#unsettled.set(target.container, tag);
      await this.#stop(target, tag);
      return `${problemWith(tools)} in time.`;
    }
    if (result.code === 0) return null;
    tell(`exit ${result.code}`);
    return this.#problem(tools, result.code, result.stdout.split("\n"));
  }

  get #seconds(): number {
    return Math.max(1, Math.ceil((this.#options.installTimeoutMs ?? INSTALL_TIMEOUT_MS) / 1_000));
  }

  /** What to say of an install that ended like this. */
  #problem(tools: readonly string[], code: number, lines: readonly string[]): string {
    const problem = problemWith(tools);
    if (code === OUT_OF_TIME) return `${problem} within ${durationOf(this.#seconds)}.`;
    const told = lines.map((line) => line.trim()).filter(Boolean);
    const detail = told.slice(0, 3).join(" ").slice(0, MAX_DETAIL);
    return code === FAILED && detail ? `${problem}: ${detail}` : `${problem}.`;
  }

  /** Ends an install that may still run. Gives whether nothing of it is left. */
  async #stop(target: ContainerTarget, tag: string): Promise<boolean> {
    const tell = (how: string) =>
      this.#options.log(`Could not end an earlier tools install in ${target.container} (${how}).`);
    try {
      const { code } = await this.#run(target, TOOLCHAIN_STOP_SCRIPT, [tag], { timeoutMs: STOP_MS });
      if (code === 0) this.#unsettled.delete(target.container);
      else tell(`exit ${code}`);
      return code === 0;
    } catch (error) {
      tell(kindOf(error));
      return false;
    }
  }

  #run(
    { container, endpoint }: ContainerTarget,
    script: string,
    args: string[],
    { tag, ...options }: DockerOptions & { tag?: string },
  ): Promise<DockerResult> {
    const tagged = tag ? ["-e", `${INSTALL_TAG_ENV}=${tag}`] : [];
    const command = ["--host", endpoint, "exec", ...tagged, container, "sh", "-c", script, "sh", ...args];
    return this.#options.docker(command, { maxBytes: OUTPUT_BYTES, ...options });
  }
}

function problemWith(tools: readonly string[]): string {
  return `Could not install ${tools.map(toolSpecLabel).join(", ")} from apps.yml tools`;
}

function durationOf(seconds: number): string {
  const [count, unit] = seconds < 60 ? [seconds, "second"] : [Math.round(seconds / 60), "minute"];
  return `${count} ${unit}${count === 1 ? "" : "s"}`;
}
