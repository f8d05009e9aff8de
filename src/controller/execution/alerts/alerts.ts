/*
 * Builds the alert sender and the run notifier over the controller's stores. The sender comes
 * first, because the notifier sends through it. Other code can use the same `sender` for alerts
 * that do not come from runs.
 */
import type { Log } from "#lib/log.ts";
import type { Controller } from "../../facade/controller.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { finalMessage } from "../../streams/run-reads.ts";
import type { ExecutionOptions } from "../options.ts";
import { AlertSender } from "./alert-sender.ts";
import { RunNotifier } from "./run-notifier.ts";

type AlertsOptions = {
  controller: Pick<Controller, "database" | "notifications" | "runs" | "settings" | "threads">;
  bus: RunBus;
  activity: ActivityHub;
  /** Shows a notification of the operating system. */
  showNotification: ExecutionOptions["showNotification"];
  log: Log;
};

/** What the person is told while they look elsewhere. */
export class Alerts {
  readonly sender: AlertSender;
  readonly notifier: RunNotifier;

  constructor({ activity, bus, controller, log, showNotification }: AlertsOptions) {
    const { database, notifications, runs, settings, threads } = controller;
    // `showNotification` may be undefined; alerts are then still recorded in the inbox, but
    // nothing is shown.
    this.sender = new AlertSender({ notifications, settings, deliver: showNotification, log });
    this.notifier = new RunNotifier({
      database,
      runs,
      threads,
      notifications,
      activity,
      alerts: this.sender,
      log,
      // Binds the event bus, so the notifier can ask for a run's last message without knowing
      // about streams.
      finalMessage: (run) => finalMessage(bus, run),
    });
  }
}
