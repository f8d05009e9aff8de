import { Refusal } from "#shared/refusal.ts";

/** Declines a delivery that cannot begin, and tells the person why. */
export class DeliveryRefused extends Refusal {}
