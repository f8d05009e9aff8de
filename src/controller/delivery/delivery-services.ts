import type { CommitMessage } from "#lib/agent-runs/commit-message.ts";
import type { Log } from "#lib/log.ts";
import type { AlertKind } from "#lib/notifications/push/alert-policy.ts";
import type { Controller } from "../facade/controller.ts";
import type { InboxAlert } from "../storage/notifications.ts";
import type { GitWriter } from "./git-writer.ts";
import type { GithubCli } from "./github-cli.ts";
import type { RepoContext } from "./repo-views.ts";

/** What the delivery of every thread and repository works with. */
export type DeliveryServices = {
  controller: Pick<
    Controller,
    | "admit"
    | "database"
    | "delivery"
    | "deliveryCopy"
    | "deliveryOperation"
    | "deliveryRead"
    | "registerCloser"
    | "files"
    | "holds"
    | "runs"
    | "submitDeliveryRun"
    | "threads"
    | "workspaces"
  >;
  git: GitWriter;
  gh: GithubCli;
  /** Has a model write the message for a staged diff; null without one. Never fails. */
  writeMessage(threadId: string, diff: string): Promise<CommitMessage | null>;
  /** Tells the person of what happened while nobody looked. */
  alert(alert: InboxAlert & { alert: AlertKind }): void;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
};

/** What the delivery of one repository works with. */
export type RepoServices = DeliveryServices & {
  /** The repository's folder in those of the threads; empty for the folder's own. */
  dir: string;
  /** Counts the work as the thread's until it ends. */
  hold<Result>(threadId: string, work: () => Promise<Result>): Promise<Result>;
  /** Runs an action on that repository while nothing else of Tarnwick's uses the folder. */
  operation<Result>(threadId: string, action: (context: RepoContext) => Promise<Result>): Promise<Result>;
  /** The folder of ours in which commits are made. */
  scratchRoot(): Promise<string>;
};
