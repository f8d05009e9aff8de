import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import type { Log } from "#lib/log.ts";
import type { Controller } from "../facade/controller.ts";
import type { GitWriter } from "./git-writer.ts";
import type { GithubCli } from "./github-cli.ts";

/** What the delivery of every thread and repository works with. */
export type DeliveryServices = {
  controller: Pick<
    Controller,
    | "database"
    | "delivery"
    | "deliveryCopy"
    | "deliveryOperation"
    | "deliveryRead"
    | "runs"
    | "submitDeliveryRun"
    | "threads"
    | "workspaces"
  >;
  git: GitWriter;
  gh: GithubCli;
  /** Has a model write the message for a staged diff; null without one. Never fails. */
  writeMessage(threadId: string, diff: string): Promise<CommitMessage | null>;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
};
