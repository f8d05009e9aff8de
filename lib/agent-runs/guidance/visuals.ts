import { text } from "./texts.ts";

export const C4_GUIDANCE_TRIGGER = text("c4-trigger");
export const WIDGET_GUIDANCE_TRIGGER = text("widget-trigger");
export const VISUAL_REPLY_TRIGGER = text("visual-reply-trigger");
