import { Refusal } from "#shared/refusal.ts";

/** Declines what a thread's sandbox cannot do. */
export class SandboxRefused extends Refusal {
  /** "no-apps": the project declares none, which is no failure of a start. */
  readonly reason: "no-apps" | undefined;

  constructor(message: string, reason?: "no-apps") {
    super(message);
    this.reason = reason;
  }
}
