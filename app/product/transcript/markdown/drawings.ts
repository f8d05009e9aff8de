import type { CodeNode } from "@markmend/ast";
import { type Component, defineAsyncComponent } from "vue";
import { loadPart } from "#kit/load-part.ts";
import { FINDINGS_FENCE } from "#shared/review/findings.ts";

/** Each comes with the first answer that has one. */
const drawing = (load: () => Promise<Component | { default: Component }>): Component =>
  defineAsyncComponent(() => loadPart(load) as Promise<Component>);

/** Blocks that are drawn while they come. */
export const growingDrawings = {
  likec4: drawing(() => import("../c4/c4-block.vue")),
  twireframe: drawing(() => import("../wireframe/wireframe-block.vue")),
  widget: drawing(() => import("../widgets/widget-block.vue")),
};

const VISUAL_REPLY = "html type=tvisual";

/** By the info text of their fence. They are drawn once the fence is complete. */
const fenceDrawings: Record<string, Component> = {
  mermaid: drawing(() => import("../mermaid/mermaid-block.vue")),
  [VISUAL_REPLY]: drawing(() => import("../visual-reply/visual-reply-block.vue")),
  [FINDINGS_FENCE]: drawing(() => import("../findings/findings-block.vue")),
};

/** What draws a complete fence, if it is more than code. */
export function fenceDrawing({ lang, meta }: Pick<CodeNode, "lang" | "meta">): Component | undefined {
  const info = `${lang ?? ""} ${meta ?? ""}`.trim().toLowerCase();
  const name = info === VISUAL_REPLY ? info : (lang?.toLowerCase() ?? "");
  return Object.hasOwn(fenceDrawings, name) ? fenceDrawings[name] : undefined;
}
