/*
 * Parses a C4 source with the LikeC4 language services, checks it, lays out its views and reduces
 * them to plain diagrams. The services are created once and kept, so each call adds its source as
 * a document of its own and takes it out again at the end, whether it succeeded or threw. Limits
 * are checked on the computed views, before the layout is asked for.
 */
import type { LayoutedView } from "@likec4/core/types";
import { createLanguageServices } from "@likec4/language-server/browser";
import { URI } from "langium";
import { plainDescription } from "./c4-description.ts";
import type { C4Diagram } from "./c4-diagram.ts";
import { C4_LIMITS, C4_TEXTS } from "./c4-limits.ts";

let services: ReturnType<typeof createLanguageServices> | undefined;
/**
 * Gives each document a new address, so that nothing is looked up under that of an earlier model.
 */
let count = 0;

/** Reads a model and lays out its views. What is wrong with it is thrown as a sentence for the person. */
export async function renderC4Diagrams(source: string, { partial = false } = {}): Promise<C4Diagram[]> {
  if (source.length > C4_LIMITS.characters) throw new Error(C4_TEXTS.tooLarge);
  services ??= createLanguageServices();
  const { DocumentBuilder, LangiumDocumentFactory, LangiumDocuments } = services.shared.workspace;
  const { LanguageServices } = services.likec4.likec4;
  const uri = URI.parse(`file:///workspace/model-${++count}.c4`);
  try {
    const document = LangiumDocumentFactory.fromString(source, uri);
    LangiumDocuments.addDocument(document);
    await DocumentBuilder.build([document], { validation: true });
    const errors = LanguageServices.getErrors().slice(0, C4_LIMITS.errors);
    // A partial source is expected to have mistakes at its end, so whatever can be computed from
    // it is drawn all the same.
    if (errors.length > 0 && !partial) {
      throw new Error(errors.map(({ line, message }) => `Line ${line + 1}: ${message}`).join("\n"));
    }
    const computed = [...(await LanguageServices.computedModel()).views()];
    // A model without a view of this name gets one of everything, which says less than what its author chose.
    const written = /\bview\s+index\b/.test(source) ? computed : computed.filter(({ id }) => id !== "index");
    // When the author's own views show nothing, the added index is drawn after all, so the model
    // is not reported as empty.
    const drawn = written.some(({ $view }) => $view.nodes.length > 0) ? written : computed;
    // Counts `written`, so the added index does not use up one of the 12 views.
    if (written.length > C4_LIMITS.views || drawn.some(({ $view }) => $view.nodes.length > C4_LIMITS.elements)) {
      throw new Error(C4_TEXTS.tooMuchDetail);
    }

    const model = await LanguageServices.layoutedModel();
    // An instance in a deployment view is named after the element it stands for, such as
    // "container instance"; "element instance" is used where no kind is found.
    const kindOf = (element: string) => `${model.findElement(element)?.kind ?? "element"} instance`;
    const ids = new Set<string>(drawn.map(({ id }) => id));
    const views = [...model.views()].map((view) => view.$layouted);
    const diagrams = views
      .filter(({ id, nodes }) => ids.has(id) && nodes.length > 0)
      .map((view) => toDiagram(view, kindOf));
    if (diagrams.length === 0) throw new Error(C4_TEXTS.nothingVisible);
    return diagrams;
  } finally {
    // The workspace is shared between calls. A document left in it would add its mistakes and
    // elements to those of the next model.
    await DocumentBuilder.update([], [uri]);
  }
}

/**
 * Copies the fields one by one, so nothing else of the toolkit's objects is carried along. Absent
 * texts become empty strings, absent links and label boxes null, and dotted lines count as dashed.
 */
function toDiagram(view: LayoutedView, kindOfInstance: (element: string) => string): C4Diagram {
  const { id, title, description, bounds, nodes, edges } = view;
  return {
    id,
    title: title || id,
    description: plainDescription(description),
    bounds: { x: bounds.x, y: bounds.y, width: bounds.width, height: bounds.height },
    nodes: nodes.map((node) => ({
      id: node.id,
      title: node.title,
      kind: node.kind === "instance" && node.modelRef ? kindOfInstance(node.modelRef) : node.kind,
      description: plainDescription(node.description),
      technology: node.technology ?? "",
      parent: node.parent,
      boundary: node.children.length > 0,
      navigateTo: node.navigateTo ?? null,
      x: node.x,
      y: node.y,
      width: node.width,
      height: node.height,
    })),
    edges: edges.map(({ id, source, target, label, points, labelBBox, line }) => ({
      id,
      source,
      target,
      points,
      label: label ?? "",
      labelBox: labelBBox ?? null,
      dashed: line === "dashed" || line === "dotted",
    })),
  };
}
