import type { InjectionKey } from "vue";

/** Takes what the reader chose in a widget into their next message. */
export const chatWidgetReplyKey: InjectionKey<(text: string) => void> = Symbol("chat-widget-reply");
