/*
 * Lets the model look at the project's apps, wait for them and read their logs, all by posting to
 * the application over the channel. SandboxStart and SandboxPreview ask the same status endpoint
 * and put the answer into words with `describe`; the first can also poll until the start is over.
 * Without a channel the tools still exist, but each call throws.
 */
import { z } from "zod";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { ControllerChannel } from "../controller-channel.ts";
import { type ToolBody, type Toolkit, textResult, toolBody } from "./toolkit.ts";

const POLL_MS = 2_000;
const LONGEST_WAIT_MS = 15 * 60_000;

/**
 * Fields that are not named here pass through the loose object without an error. A sandbox of null
 * means that the thread has none.
 */
const statusSchema = z.object({
  sandbox: z
    .looseObject({
      appsStarting: z.boolean(),
      appsStartingStep: z.string().nullish(),
      provisionError: z.string().nullish(),
      health: z.record(z.string(), z.string()).optional(),
      services: z.array(z.object({ name: z.string(), status: z.string(), note: z.string().nullable() })).optional(),
      /** Why nothing is declared. */
      note: z.string().nullish(),
      apps: z.array(z.object({ app: z.string(), url: z.string() })),
    })
    .nullable(),
});
type Status = z.infer<typeof statusSchema>["sandbox"];

const noArguments = z.object({});

/** Tools for the apps and services that the project declares. */
export function sandboxTools({
  channel,
}: Toolkit): Record<"SandboxStart" | "SandboxPreview" | "SandboxLogs", ToolBody> {
  const SandboxStart = toolBody({
    description:
      "Starts the services and apps that the project declares. It answers at once and they start in the background, so call it as soon as you know that you will need them. " +
      "Before a command or a page that needs them, call it again with `wait`.",
    input: z.object({
      wait: z.boolean().optional().describe("Answer only once everything has started, or failed to."),
    }),
    async run({ wait }, { signal }) {
      // This limit is kept apart from the call's signal. When it runs out the loop just ends, and
      // the model gets the last status, still under way, instead of an error.
      const late = timeLimit(LONGEST_WAIT_MS);
      let status = await readStatus(channel, signal);
      // No sandbox means nothing to wait for, so a null status ends the loop at once.
      while (wait && status?.appsStarting && !late.aborted) {
        await sleep(POLL_MS, signal);
        // A call that was aborted during the pause ends here and does not ask for the status
        // again.
        signal.throwIfAborted();
        status = await readStatus(channel, signal);
      }
      return textResult(describe(status));
    },
  });

  const SandboxPreview = toolBody({
    description:
      "Gives the addresses of the project's running apps, as the person sees them and the browser tools open them.",
    input: noArguments,
    async run(_, { signal }) {
      return textResult(describe(await readStatus(channel, signal)));
    },
  });

  const SandboxLogs = toolBody({
    description:
      "Gives the latest log lines of the project's apps, services and set-up. Look here first when an app does not answer.",
    input: noArguments,
    async run(_, { signal }) {
      const { text } = await reach(channel).post("/api/internal/sandbox-logs", {}, z.object({ text: z.string() }), {
        signal,
      });
      return textResult(text);
    },
  });

  return { SandboxStart, SandboxPreview, SandboxLogs };
}

async function readStatus(channel: ControllerChannel | null, signal: AbortSignal): Promise<Status> {
  return (await reach(channel).post("/api/internal/sandbox-status", {}, statusSchema, { signal })).sandbox;
}

export function reach(channel: ControllerChannel | null): ControllerChannel {
  if (!channel) throw new Error("This run cannot reach the application.");
  return channel;
}

/**
 * The order decides what the model learns: a missing sandbox or a failed set-up hides everything
 * else, since the states of apps would mean little then.
 */
function describe(status: Status): string {
  if (!status) return "This thread has no sandbox yet.";
  if (status.provisionError) return `The sandbox does not run: ${status.provisionError}`;
  const { appsStarting, appsStartingStep, health = {}, apps, note, services = [] } = status;
  const lines = appsStarting ? [`Still under way: ${appsStartingStep ?? "starting"}.`] : [];
  for (const [app, state] of Object.entries(health)) {
    const url = apps.find((running) => running.app === app)?.url;
    lines.push(`${app}: ${state}${url ? `, ${url}` : ""}`);
  }
  // The `note` in this loop is the service's own and hides that of the sandbox.
  for (const { name, note, status: state } of services) lines.push(`${name}: ${state}${note ? ` (${note})` : ""}`);
  if (lines.length > 0) return lines.join("\n");
  // The sandbox's own note is shown only when there is no line at all, as it tells why nothing is
  // declared.
  return note ?? "The project declares neither apps nor services, so there is nothing to start.";
}
