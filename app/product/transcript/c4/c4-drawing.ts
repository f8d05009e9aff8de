/*
 * Helps to draw a laid out diagram as SVG: it breaks labels into lines, turns edge points into
 * path data, finds what belongs to a selection and gives the view box. `exportC4Svg` works on the
 * drawing once it is in the page, because it reads the styles the browser computed for it. The
 * helpers share no state and leave their input unchanged.
 */
import type { C4Diagram, C4Edge, C4Node } from "./c4-diagram.ts";

/** Breaks a label into lines that fit, and says with an ellipsis that there is more. */
export function wrapDiagramLabel(text: string, widthPx: number, fontSize: number, maxLines: number): string[] {
  // Takes a letter to be 0.57 of the font size wide: 120 px at size 20 gives 120 / 11.4, so 10
  // letters. Very narrow boxes still get 8.
  const length = Math.max(8, Math.floor(widthPx / (0.57 * fontSize)));
  const pieces = text
    .split(/\s+/)
    .filter(Boolean)
    .flatMap((word) => {
      // Splits by code points, so an emoji's surrogate pair is not cut in half. With a length of
      // 10, a word of 25 letters becomes pieces of 10, 10 and 5.
      const letters = [...word];
      return Array.from({ length: Math.ceil(letters.length / length) }, (_, index) =>
        letters.slice(index * length, (index + 1) * length).join(""),
      );
    });
  const lines: string[] = [];
  for (const piece of pieces) {
    const longer = lines.length > 0 ? `${lines.at(-1)} ${piece}` : piece;
    if (lines.length > 0 && [...longer].length <= length) lines[lines.length - 1] = longer;
    else lines.push(piece);
  }
  if (lines.length <= maxLines) return lines;
  // Gives up a letter for the ellipsis, so the last line keeps within `length`. `maxLines` has to
  // be at least 1.
  const last = [...lines[maxLines - 1]!].slice(0, length - 1).join("");
  return [...lines.slice(0, maxLines - 1), `${last}…`];
}

/** A line through an edge's points: curves through each three of them, straight to those that are left. */
export function c4EdgePath([first, ...points]: C4Edge["points"]): string {
  if (!first) return "";
  const commands = [`M${first.join(" ")}`];
  // Three points are the two controls and the end of a Bézier curve. With five points in all, the
  // first is the start, the next three make a curve and the last gets a straight line.
  for (let at = 0; at < points.length; ) {
    const three = points.slice(at, at + 3);
    if (three.length === 3) commands.push(`C${three.map((point) => point.join(" ")).join(" ")}`);
    else commands.push(...three.map((point) => `L${point.join(" ")}`));
    at += three.length;
  }
  return commands.join("");
}

/** An element with whatever it is connected with, and all that these stand in. */
export function relatedC4Elements(
  selectedId: string,
  nodes: readonly C4Node[],
  edges: readonly C4Edge[],
): ReadonlySet<string> {
  const parents = new Map(nodes.map(({ id, parent }) => [id, parent]));
  const related = new Set<string>();
  const add = (id: string | null | undefined): void => {
    // Stopping at a known id is sound because its parents were added along with it; it also ends
    // the walk if parents form a circle.
    if (!id || related.has(id)) return;
    related.add(id);
    add(parents.get(id));
  };
  add(selectedId);
  for (const { source, target } of edges) {
    if (source !== selectedId && target !== selectedId) continue;
    add(source);
    add(target);
  }
  return related;
}

const DRAWN_STYLES = [
  ...["fill", "fill-opacity", "stroke", "stroke-opacity", "stroke-width", "stroke-dasharray"],
  ...["font-family", "font-size", "font-weight", "letter-spacing"],
  ...["paint-order", "stroke-linejoin", "stroke-linecap"],
];
const PAGE_ATTRIBUTES = ["class", "style", "tabindex", "role", "aria-pressed"];

/** The whole picture as a file of its own, whatever is selected in it. */
export function exportC4Svg(svg: SVGSVGElement): string {
  const copy = svg.cloneNode(true) as SVGSVGElement;
  const drawn = [svg, ...svg.querySelectorAll("*")];
  [copy, ...copy.querySelectorAll("*")].forEach((element, index) => {
    // Styles come from the original, as the copy is not in the document and has none computed.
    // Both lists are in document order, so equal indexes mean the same element.
    const styles = getComputedStyle(drawn[index]!);
    for (const name of DRAWN_STYLES) element.setAttribute(name, styles.getPropertyValue(name));
    for (const name of PAGE_ATTRIBUTES) element.removeAttribute(name);
    element.setAttribute("opacity", "1");
  });
  const { width, height } = svg.viewBox.baseVal;
  copy.setAttribute("xmlns", "http://www.w3.org/2000/svg");
  copy.setAttribute("width", `${width}`);
  copy.setAttribute("height", `${height}`);
  return new XMLSerializer().serializeToString(copy);
}

const MARGIN = 32;
export const viewBoxOf = ({ bounds }: Pick<C4Diagram, "bounds">) => ({
  x: bounds.x - MARGIN,
  y: bounds.y - MARGIN,
  width: bounds.width + 2 * MARGIN,
  height: bounds.height + 2 * MARGIN,
});
