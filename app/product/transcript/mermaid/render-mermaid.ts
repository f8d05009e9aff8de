import type { Mermaid } from "mermaid";
import { isLost, loadPart } from "#kit/load-part.ts";
import type { ColourScheme } from "../colour-scheme.ts";
import { chartColours, MERMAID_FONT, mermaidTheme } from "./mermaid-theme.ts";

let loading: Promise<Mermaid> | undefined;
let count = 0;

export type MermaidPicture = { svg: string; width: number; height: number };

/** The renderer, which comes with the first diagram. */
export function loadMermaid(): Promise<Mermaid> {
  loading ??= loadPart(() => import("mermaid"))
    .then(({ createMermaid }) => createMermaid())
    .catch((error: unknown) => {
      loading = undefined;
      throw error;
    });
  return loading;
}

/** Draws the source of a diagram. A mistake in the source is thrown. */
export async function renderMermaid(source: string, appearance: ColourScheme): Promise<MermaidPicture> {
  const mermaid = await loadMermaid();
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: "strict",
    theme: "base",
    themeVariables: {
      ...mermaidTheme(appearance),
      xyChart: {
        backgroundColor: "transparent",
        plotColorPalette: chartColours[appearance].join(","),
      },
    },
    fontFamily: MERMAID_FONT,
  });
  // It loads what a kind of diagram takes with the first of that kind.
  const { svg } = await loadPart(() => mermaid.render(`diagram-${++count}`, source), { mayPass: isLost });
  return sized(svg);
}

/** The picture at its own size, which a page would otherwise stretch. */
function sized(text: string): MermaidPicture {
  const svg = new DOMParser().parseFromString(text, "image/svg+xml").documentElement as Element as SVGSVGElement;
  const [, , boxWidth = 0, boxHeight = 0] = (svg.getAttribute("viewBox") ?? "").split(/[\s,]+/).map(Number);
  const width = boxWidth || Number.parseFloat(svg.getAttribute("width") ?? "") || 300;
  const height = boxHeight || Number.parseFloat(svg.getAttribute("height") ?? "") || 150;
  svg.setAttribute("width", `${width}`);
  svg.setAttribute("height", `${height}`);
  svg.style.maxWidth = "none";
  return { svg: new XMLSerializer().serializeToString(svg), width, height };
}

export const pictureUrl = ({ svg }: MermaidPicture): string => `data:image/svg+xml,${encodeURIComponent(svg)}`;

/** The picture at twice its size, on the ground that it was drawn for. */
export async function exportMermaidPng(picture: MermaidPicture, appearance: ColourScheme): Promise<Blob> {
  const image = new Image();
  image.src = pictureUrl(picture);
  await image.decode();
  const canvas = new OffscreenCanvas(Math.ceil(picture.width * 2), Math.ceil(picture.height * 2));
  const context = canvas.getContext("2d")!;
  context.fillStyle = mermaidTheme(appearance)["background"]!;
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.scale(2, 2);
  context.drawImage(image, 0, 0, picture.width, picture.height);
  return canvas.convertToBlob({ type: "image/png" });
}
