import type { InjectionKey } from "vue";

/** Takes what the reader chose in a widget into their next message; null where they write none. */
export const chatWidgetReplyKey: InjectionKey<((text: string) => void) | null> = Symbol("chat-widget-reply");

/** A message that goes on with what was chosen. */
export const withReply = (written: string, text: string): string =>
  [written.trimEnd(), text].filter(Boolean).join("\n\n");
