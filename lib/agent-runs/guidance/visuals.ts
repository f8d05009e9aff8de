/*
 * Loads the prompt texts on diagrams, widgets, visual replies and artifacts once, as the module is
 * imported.
 */
import { MAX_ARTIFACT_FILE_SIZE, MAX_ARTIFACT_FILES } from "#lib/web-artifacts/file-rules.ts";
import { text } from "./texts.ts";

export const C4_GUIDANCE_TRIGGER = text("c4-trigger");
export const C4_GUIDE = text("c4");
export const WIDGET_GUIDANCE_TRIGGER = text("widget-trigger");
export const WIDGET_GUIDE = text("widgets");
export const VISUAL_REPLY_TRIGGER = text("visual-reply-trigger");
export const VISUAL_REPLY_GUIDE = text("visual-replies");
/**
 * The size limit is divided by 1,048,576 so the text can state it in megabytes.
 */
export const ARTIFACT_GUIDE = text("artifacts", {
  max_files: MAX_ARTIFACT_FILES,
  max_mb: MAX_ARTIFACT_FILE_SIZE / 1_024 ** 2,
});
