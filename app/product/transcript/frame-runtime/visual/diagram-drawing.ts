/*
 * Builds a fresh SVG tree for one view at one step and keeps nothing between calls, so a change
 * shows only when the caller draws again. Node positions come from the layout first; each arrow
 * then looks up its boxes by id and is routed through them. Later children paint over earlier
 * ones, so groups lie at the bottom, then arrows, then boxes, with the current step's arrow on
 * top. Clicks on a box go back to the caller through the select callback.
 */
import { fitNodeLabel, layoutDiagram, routeArrow } from "./diagram-layout.ts";
import type { DiagramEdge, DiagramNode, DiagramSpec, DiagramStep, viewOf } from "./diagram-spec.ts";
import { reducedMotion, svg } from "./elements.ts";

type DrawingState = {
  view: ReturnType<typeof viewOf>;
  /** The current step, or -1 for the overview. */
  step: number;
  /**
   * Id of the picked node, or null; it is marked even when the current step does not involve it.
   */
  selected: string | null;
  /**
   * Width to lay out for; 0 lets the layout use its own default.
   */
  width: number;
  title: string;
  select(id: string): void;
};

/** What an arrow carries in its middle. The label of a step stands in the caption. */
type Mark = { number?: number; label?: string | undefined };

/**
 * Ids in travel order, with missing ends left out, so a step that only has a focus gives an empty
 * list.
 */
const named = ({ from, to, via = [] }: DiagramEdge): string[] =>
  [from, ...via, to].filter((id): id is string => typeof id === "string");

/** Draws one view of a diagram at one of its steps. */
export function drawDiagram(spec: DiagramSpec, state: DrawingState): SVGSVGElement {
  const { nodes, edges, steps, summary } = state.view;
  const { width, height, boxes, frames } = layoutDiagram(nodes, spec.groups, state.width);
  // Index -1 finds nothing in an array, so the overview has no current step.
  const current: DiagramStep | undefined = steps[state.step];

  function arrow(edge: DiagramEdge, classes: string, { number, label }: Mark = {}): SVGGElement | null {
    // A via that names no visible node is skipped and the arrow runs straight on to the next stop;
    // without a visible start or end there is no arrow.
    const stops = named(edge).flatMap((id) => boxes.get(id) ?? []);
    if (!edge.from || !edge.to || !boxes.has(edge.from) || !boxes.has(edge.to) || stops.length < 2) return null;
    const { line, head, middle, segments } = routeArrow(stops);
    const isCurrent = edge === current;
    // A path length of 1 lets dash styles count in fractions of the line, however long it is.
    // Dashed arrows keep real units, so their dashes stay the same size.
    return svg(
      "g",
      { class: `t-edge ${classes}${edge.dashed ? " is-dashed" : ""}`, "data-tone": edge.tone },
      isCurrent && svg("path", { class: "t-glow", d: line }),
      svg("path", { class: "t-line", d: line, pathLength: edge.dashed ? null : 1 }),
      svg("path", { class: "t-head", d: head }),
      isCurrent && !reducedMotion && traveller(line, segments),
      number === undefined ? label && pill(label, middle) : badge(number, middle),
    );
  }

  // The overview numbers every step. Later on only past steps appear here: at index 1 of three,
  // the first is drawn as past, the second is left to the top layer and the third stays hidden.
  const stepped = (step: DiagramStep, index: number) => {
    if (state.step === -1) return arrow(step, "is-step", { number: index + 1 });
    return index < state.step ? arrow(step, "is-past") : null;
  };

  const active = new Set(current && [...named(current), ...(current.focus ?? [])]);
  const drawn = nodes.map((node) => {
    // The layout made a box for each of these same nodes, so the lookup finds one.
    const box = boxes.get(node.id)!;
    const isActive = active.has(node.id);
    const isSelected = node.id === state.selected;
    const classes = [
      "t-box",
      node.strong && "is-strong",
      node.ghost && "is-ghost",
      node.mono && "is-mono",
      isActive && "is-active",
      isSelected && "is-picked",
      current && !isActive && !isSelected && "is-dim",
    ];
    const label = node.label ?? node.id;
    const element = svg(
      "g",
      {
        class: classes.filter(Boolean).join(" "),
        "data-tone": node.tone,
        "data-node": node.id,
        role: "button",
        tabindex: 0,
        "aria-label": node.detail ? `${label}. ${node.detail}` : label,
        "aria-pressed": isSelected,
      },
      isActive &&
        svg("rect", {
          class: "t-halo",
          "data-tone": current?.tone ?? "info",
          x: box.x - 4,
          y: box.y - 4,
          width: box.width + 8,
          height: box.height + 8,
          rx: 13,
        }),
      svg("rect", { class: "t-shape", x: box.x, y: box.y, width: box.width, height: box.height, rx: 9 }),
      ...labelOf(node, label, box),
    );
    // An SVG group gets no click from the keyboard; Enter and Space are handled by the diagram's
    // own key listener.
    element.addEventListener("click", () => state.select(node.id));
    return element;
  });

  const groups = frames.map((frame) =>
    svg(
      "g",
      { class: "t-group" },
      svg("rect", { x: frame.x, y: frame.y, width: frame.width, height: frame.height, rx: 14 }),
      svg("text", { x: frame.x + 14, y: frame.y + 19 }, frame.label),
    ),
  );

  // The label falls through empty strings as well as missing values, since a view without a
  // summary has an empty one.
  return svg(
    "svg",
    {
      viewBox: `0 0 ${width} ${height}`,
      width,
      height,
      role: "group",
      "aria-label": current?.text || summary || state.title || "Diagram",
    },
    ...groups,
    ...edges.map((edge) => arrow(edge, "", { label: edge.label })),
    ...steps.map(stepped),
    ...drawn,
    current && arrow(current, "is-active", { number: state.step + 1 }),
  );
}

function labelOf(
  { tone, sub }: DiagramNode,
  label: string,
  box: { x: number; y: number; width: number; height: number },
) {
  const { text, size } = fitNodeLabel(label, box.width, tone !== undefined);
  const x = box.x + box.width / 2;
  // Text is placed by its baseline. In a box 52 high at y 10 the centre is 36, so the name sits at
  // 32 and the second line at 48; a lone name sits 4.5 below the centre.
  const y = box.y + box.height / 2 + (sub ? -4 : 4.5);
  return [
    tone !== undefined && svg("circle", { class: "t-dot", cx: box.x + 14, cy: y - 4.5, r: 4 }),
    svg("text", { class: "t-name", x: tone === undefined ? x : x + 8, y, "font-size": size }, text),
    sub && svg("text", { class: "t-second", x, y: y + 16 }, sub),
  ];
}

function pill(text: string, { x, y }: { x: number; y: number }): SVGGElement {
  // Width is estimated from the letter count, as the text is not yet in the page to be measured:
  // six letters give 48.8.
  const width = 5.8 * text.length + 14;
  return svg(
    "g",
    { class: "t-pill" },
    svg("rect", { x: x - width / 2, y: y - 9, width, height: 18, rx: 9 }),
    svg("text", { x, y: y + 3.5 }, text),
  );
}

const badge = (number: number, { x, y }: { x: number; y: number }): SVGGElement =>
  svg("g", { class: "t-badge" }, svg("circle", { cx: x, cy: y, r: 9 }), svg("text", { x, y: y + 3.5 }, String(number)));

/**
 * The circle has no centre of its own, so the motion path alone places it. Time grows with the
 * number of segments: two take 2.2 seconds.
 */
const traveller = (path: string, segments: number): SVGCircleElement =>
  svg(
    "circle",
    { class: "t-traveller", r: 4 },
    svg("animateMotion", {
      path,
      dur: `${1.1 * segments}s`,
      repeatCount: "indefinite",
      calcMode: "spline",
      keyTimes: "0;1",
      keyPoints: "0;1",
      keySplines: "0.42 0 0.58 1",
    }),
  );
