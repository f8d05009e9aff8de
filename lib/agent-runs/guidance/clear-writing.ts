import { text } from "./texts.ts";

export const CLEAR_WRITING_GUIDANCE = text("clear-writing");
