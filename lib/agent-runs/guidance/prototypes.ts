import { text } from "./texts.ts";

const PROTOTYPE_EVIDENCE = text("prototype-evidence");

export const PROTOTYPE_GUIDANCE_TRIGGER = text("prototype-trigger", { evidence: PROTOTYPE_EVIDENCE });
export const PROTOTYPE_WITHOUT_LOADER = text("prototype-without-loader", { evidence: PROTOTYPE_EVIDENCE });
export const PROTOTYPE_GUIDE = text("prototype");
export const FEATURE_DESIGN_GUIDE = text("feature-design");
