import { text } from "./texts.ts";

/** Carried by every run that may change files. */
export const VERTICAL_SLICING_IMPLEMENTATION = text("vertical-slicing-implementation");
/** For a run that cannot load the guide, and implements. */
export const VERTICAL_SLICING_IMPLEMENTATION_SUPPLEMENT = text("vertical-slicing-supplement");
export const VERTICAL_SLICING_GUIDE = text("vertical-slices");
export const VERTICAL_SLICING_TRIGGER = text("vertical-slicing-trigger");
