import type { ColourScheme } from "../colour-scheme.ts";
import type { VisualTheme } from "./visual-theme.ts";

/** What each property of a visual reply is in the window. */
const COLOURS = {
  "--background": "--sheet",
  "--foreground": "--ink",
  "--card": "--field",
  "--card-foreground": "--ink",
  "--muted": "--shade",
  "--muted-foreground": "--quiet",
  "--border": "--line",
  "--primary": "--tarn",
  "--primary-foreground": "--on-tarn",
  "--primary-readable": "--tarn",
  "--ring": "--tarn",
  "--chart-1": "--active-mark",
  "--chart-2": "--success-mark",
  "--chart-3": "--attention-mark",
  "--chart-4": "--review-mark",
  "--chart-5": "--research-mark",
} as const;

/** The window's look as the given element has it, for a page that can't see the window's styles. */
export function windowTheme(element: Element, appearance: ColourScheme): VisualTheme {
  // A property holds its text as written; only a colour in use is resolved.
  const probe = element.appendChild(document.createElement("i"));
  const variables: VisualTheme["variables"] = {};
  for (const [name, colour] of Object.entries(COLOURS)) {
    probe.style.color = `var(${colour})`;
    variables[name as keyof typeof COLOURS] = getComputedStyle(probe).color;
  }
  probe.remove();
  const styles = getComputedStyle(element);
  for (const voice of ["sans", "mono"] as const) {
    variables[`--font-${voice}`] = styles.getPropertyValue(`--${voice}`);
  }
  return { appearance, variables };
}
