import type { PreviewBrowserStep } from "#shared/preview-browser.ts";

export type Step<Kind extends PreviewBrowserStep["kind"]> = Extract<PreviewBrowserStep, { kind: Kind }>;

/** What a step has to say about itself, and what a script gave. */
export type StepResult = { detail?: string; value?: string };
