export { TimeSlices } from "#lib/runtime/time-slices.ts";
