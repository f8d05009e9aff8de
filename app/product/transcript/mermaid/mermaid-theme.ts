/*
 * Holds the colours and the font of diagrams for the light and the dark scheme. A small palette of
 * roles is spread over the many names that the renderer takes, so a change to one role reaches
 * each variable that is built on it. The chart colours stand apart from the palettes, because the
 * code that draws diagrams also hands them over directly for its xy charts.
 */
import type { ColourScheme } from "../colour-scheme.ts";

type Palette = Record<
  "background" | "foreground" | "muted" | "lines" | "surface" | "alternate" | "border" | "accent",
  string
>;

const palettes: Record<ColourScheme, Palette> = {
  light: {
    background: "#f8fafc",
    foreground: "#24324b",
    muted: "#52627a",
    lines: "#7385a1",
    surface: "#ffffff",
    alternate: "#eef2ff",
    border: "#8795ac",
    accent: "#4f46e5",
  },
  dark: {
    background: "#11141c",
    foreground: "#f1f5fc",
    muted: "#b6c3d9",
    lines: "#95a4bf",
    surface: "#232b3e",
    alternate: "#303358",
    border: "#8291b0",
    accent: "#818cf8",
  },
};

/** What a chart tells apart by colour. Each stands out from the ground, and bears words in the colour of that. */
export const chartColours: Record<ColourScheme, readonly string[]> = {
  light: ["#4f46e5", "#0f766e", "#b45309", "#be185d", "#0369a1", "#4d7c0f"],
  dark: ["#818cf8", "#2dd4bf", "#fbbf24", "#f472b6", "#38bdf8", "#a3e635"],
};
/**
 * More slices than there are chart colours, so the colours repeat.
 */
const SLICES = 12;

/**
 * Used here in the theme and again in the renderer's own settings, so both have to name the same
 * fonts.
 */
export const MERMAID_FONT =
  'Onest, Inter, ui-sans-serif, system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif';

/** The colours of a diagram, under the names that its renderer knows. */
export function mermaidTheme(appearance: ColourScheme): Record<string, string> {
  const { background, foreground, muted, lines, surface, alternate, border, accent } = palettes[appearance];
  const colours = chartColours[appearance];
  // The names count from 1 and the colours from 0. With six colours, `pie1` to `pie6` take them in
  // order and `pie7` starts again with the first.
  const slices = Array.from({ length: SLICES }, (_, index) => [`pie${index + 1}`, colours[index % colours.length]!]);
  return {
    ...Object.fromEntries(slices),
    pieOpacity: "1",
    pieSectionTextColor: background,
    pieStrokeColor: background,
    pieOuterStrokeColor: border,
    background,
    textColor: foreground,
    titleColor: foreground,
    lineColor: lines,
    mainBkg: surface,
    nodeBorder: border,
    nodeTextColor: foreground,
    primaryColor: surface,
    primaryTextColor: foreground,
    primaryBorderColor: border,
    secondaryColor: alternate,
    secondaryTextColor: foreground,
    secondaryBorderColor: border,
    tertiaryColor: background,
    tertiaryTextColor: muted,
    tertiaryBorderColor: border,
    clusterBkg: background,
    clusterBorder: border,
    edgeLabelBackground: background,
    noteBkgColor: alternate,
    noteTextColor: foreground,
    noteBorderColor: border,
    activeTaskBkgColor: accent,
    activeTaskBorderColor: accent,
    taskTextDarkColor: "#18181b",
    taskTextLightColor: "#f8fafc",
    radius: "10px",
    fontFamily: MERMAID_FONT,
  };
}
