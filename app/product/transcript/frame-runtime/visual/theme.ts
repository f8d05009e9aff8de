/*
 * Writes a theme's appearance and its listed variables onto the root element, then tells the
 * window's listeners.
 */
import { VISUAL_THEME_PROPERTIES, type VisualTheme } from "../../visual-reply/visual-theme.ts";

const LONGEST_VALUE = 2_000;

export function applyTheme(theme: Partial<VisualTheme> | null): void {
  if (!theme?.variables) return;
  const root = document.documentElement;
  const appearance = theme.appearance === "dark" ? "dark" : "light";
  root.style.colorScheme = appearance;
  root.dataset["theme"] = appearance;
  for (const name of VISUAL_THEME_PROPERTIES) {
    const value: unknown = theme.variables[name];
    // A value that is not a string, or is too long, is skipped, and what an earlier theme set
    // there stays.
    if (typeof value === "string" && value.length < LONGEST_VALUE) root.style.setProperty(name, value);
  }
  dispatchEvent(new Event("tarn:theme-change"));
}
