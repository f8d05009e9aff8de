/** What a visual reply takes on of the window's look. */
export const VISUAL_THEME_PROPERTIES = [
  "--background",
  "--foreground",
  "--card",
  "--card-foreground",
  "--muted",
  "--muted-foreground",
  "--border",
  "--primary",
  "--primary-foreground",
  "--primary-readable",
  "--ring",
  "--chart-1",
  "--chart-2",
  "--chart-3",
  "--chart-4",
  "--chart-5",
  "--font-sans",
  "--font-mono",
] as const;

export type VisualTheme = {
  appearance: "dark" | "light";
  /**
   * Partial, so whoever reads it must expect a property to be missing. A value is CSS text, such
   * as a colour or a list of fonts.
   */
  variables: Partial<Record<(typeof VISUAL_THEME_PROPERTIES)[number], string>>;
};
