import { Refusal } from "#shared/refusal.ts";

/** The project declares no apps, not the one that was asked for, or nothing that can be used. */
type Undeclared = "no-apps" | "no-such-app" | "invalid-apps";

/** Declines what a thread's sandbox cannot do. */
export class SandboxRefused extends Refusal {
  /** There when it only tells something of the request or the apps file, as every status does, so that no start has failed. */
  readonly reason: Undeclared | undefined;

  constructor(message: string, reason?: Undeclared) {
    super(message);
    this.reason = reason;
  }
}
