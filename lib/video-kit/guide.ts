import { promptText } from "#lib/prompt-text.ts";

/** How an agent makes a video. */
export const VIDEO_GUIDE = promptText("video-kit/texts/video-guide.md");
