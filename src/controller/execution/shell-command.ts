/*
 * Turns a request into shell commands through a model. The registry's gate decides first whether
 * the engine can be used; what it gives becomes the target of a model endpoint, and each call that
 * the endpoint reports is recorded as usage of that target.
 */
import { randomUUID } from "node:crypto";
import { generateShellCommand } from "#lib/agent-runs/shell-command/generate-shell-command.ts";
import type { Log } from "#lib/log.ts";
import { Refusal } from "#shared/refusal.ts";
import { timeLimit } from "#shared/time-limit.ts";
import {
  classifierTimeoutMs,
  localModelEndpoint,
  type ModelCallReport,
  type ModelTransport,
} from "../classifier/endpoint.ts";
import { type ModelTarget, reasoningLevelFor } from "../classifier/model-target.ts";
import { classifierCanCall } from "../classifier/transports/api-models.ts";
import { payerOfTarget } from "../classifier/usage-receipts.ts";
import type { DeviceUsage } from "../pricing/usage.ts";
import type { ProviderRegistry } from "../providers/registry.ts";

/** Declines a model that cannot write commands now. */
export class ShellCommandRefused extends Refusal {}

type ShellCommandsOptions = {
  registry: Pick<ProviderRegistry, "gate">;
  transport: ModelTransport;
  usage: Pick<DeviceUsage, "record">;
  log: Log;
};

/** Has a model write commands for the person's own terminal. */
export class ShellCommands {
  readonly #options: ShellCommandsOptions;

  constructor(options: ShellCommandsOptions) {
    this.#options = options;
  }

  /**
   * Throws ShellCommandRefused before any model is called. Errors of the generation itself reach
   * the caller unchanged.
   */
  async generate({ engineId, request }: { engineId: string; request: string }): Promise<string> {
    const { registry, transport } = this.#options;
    const gate = await registry.gate(engineId);
    if (!gate.ok) throw new ShellCommandRefused(gate.message);
    const { option, provider, runtime } = gate;
    // An open gate is not enough for the api provider, whose models also need a transport that can
    // call them. Other providers skip this test.
    if (provider === "api" && !classifierCanCall(option.provider))
      throw new ShellCommandRefused("This model does not support command generation. Pick another model with --model.");
    const target: ModelTarget = { engineId, provider, option, runtime, reasoningLevel: reasoningLevelFor(provider) };
    const endpoint = localModelEndpoint(target, transport, {
      label: "command generator",
      onCall: (call) => this.#record(target, call),
    });
    // The time limit is made only here, so waiting for the gate uses up none of it.
    return generateShellCommand(endpoint, request, timeLimit(classifierTimeoutMs(transport, provider)));
  }

  /**
   * Null tokens set usageUnknown and spread to nothing, so no count is made up. The random id
   * gives each call a record of its own.
   */
  #record(target: ModelTarget, { tokens, estimate, ok }: ModelCallReport): void {
    const { log, usage } = this.#options;
    const { engineId, option } = target;
    try {
      usage.record(`shell-command:${randomUUID()}`, "shell_command", {
        engineId,
        model: option.modelId,
        provider: option.provider,
        status: ok ? "complete" : "failed",
        usageUnknown: tokens === null,
        ...tokens,
        ...(estimate && { estimate }),
        ...payerOfTarget(target),
      });
    } catch (error) {
      // Logged and not thrown, so a failed record does not disturb the call that reported it.
      log("Could not record what a shell command's model used.", error);
    }
  }
}
