import { Refusal } from "#shared/refusal.ts";

/** Declines what an agent asks of its thread's wake-ups, with the status of the answer. */
export class WakeupRefused extends Refusal {
  readonly status: number;

  constructor(message: string, status = 400) {
    super(message);
    this.status = status;
  }
}
