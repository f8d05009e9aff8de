import { Refusal } from "#shared/refusal.ts";

/** The project declares no apps, or not the one that was asked for. */
type Undeclared = "no-apps" | "no-such-app";

/** Declines what a thread's sandbox cannot do. */
export class SandboxRefused extends Refusal {
  /** There when it only tells something of the request, so that no start has failed. */
  readonly reason: Undeclared | undefined;

  constructor(message: string, reason?: Undeclared) {
    super(message);
    this.reason = reason;
  }
}
