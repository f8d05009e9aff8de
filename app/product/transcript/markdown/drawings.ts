import type { CodeNode } from "@markmend/ast";
import { type Component, markRaw, shallowReactive } from "vue";
import { loadPart } from "#kit/load-part.ts";
import { FINDINGS_FENCE } from "#shared/review/findings.ts";

type Drawing = {
  title: string;
  load(): Promise<{ default: Component }>;
  /** It makes something of a source that still comes. */
  grows: boolean;
};

const VISUAL_REPLY = "html type=tvisual";

const drawings = {
  likec4: { title: "Architecture", load: () => import("../c4/c4-block.vue"), grows: true },
  twireframe: { title: "Wireframe", load: () => import("../wireframe/wireframe-block.vue"), grows: true },
  widget: { title: "Data", load: () => import("../widgets/widget-block.vue"), grows: true },
  mermaid: { title: "Diagram", load: () => import("../mermaid/mermaid-block.vue"), grows: true },
  [VISUAL_REPLY]: {
    title: "Interactive",
    load: () => import("../visual-reply/visual-reply-block.vue"),
    grows: true,
  },
  [FINDINGS_FENCE]: { title: "Findings", load: () => import("../findings/findings-block.vue"), grows: false },
} satisfies Record<string, Drawing>;

/** What is drawn from the source of a fence. */
export type DrawingKind = keyof typeof drawings;

export const drawingOf = (kind: DrawingKind): Drawing => drawings[kind];

const components = shallowReactive(new Map<DrawingKind, Component>());
const loading = new Map<DrawingKind, Promise<void>>();

/** What draws this kind, once it is here. It comes with the first answer that has one. */
export function drawingComponent(kind: DrawingKind): Component | undefined {
  return components.get(kind);
}

export function loadDrawing(kind: DrawingKind): Promise<void> {
  const begun = loading.get(kind);
  if (begun) return begun;
  const load = loadPart<{ default: Component }>(drawings[kind].load).then((part) => {
    components.set(kind, markRaw(part.default));
  });
  // The next one may have more luck.
  load.catch(() => loading.delete(kind));
  loading.set(kind, load);
  return load;
}

/** What the text's own fences are drawn as, if they are more than code. */
export function fenceDrawing({ lang, meta }: Pick<CodeNode, "lang" | "meta">): DrawingKind | null {
  const info = `${lang ?? ""} ${meta ?? ""}`.trim().toLowerCase();
  if (info === VISUAL_REPLY) return info;
  const name = lang?.toLowerCase();
  return name === "mermaid" || name === FINDINGS_FENCE ? name : null;
}
