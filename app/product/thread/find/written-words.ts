import { parseChatWidget } from "../../transcript/widgets/chat-widget.ts";
import { chatWidgetToMarkdown } from "../../transcript/widgets/widget-text.ts";

/** Fences of which the page shows what they draw, and not how it is written. */
const DRAWN =
  /^[ \t]*(`{3,}|~{3,})(mermaid|likec4|c4|tarn-findings|tarn-ui|html\b.*\btype=["']?t(?:wireframe|visual))\b.*\n((?:.*\n)*?)^[ \t]*\1.*$/gim;

/** An answer without the sources of its drawings. Of a widget there are the words that stand in it. */
export function writtenWords(markdown: string): string {
  return markdown.replace(DRAWN, (_block, _fence, info: string, source: string) => {
    const widget = info.toLowerCase() === "tarn-ui" && parseChatWidget(source);
    return widget ? chatWidgetToMarkdown(widget) : "";
  });
}
