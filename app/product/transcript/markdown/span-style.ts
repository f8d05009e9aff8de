export type SpanStyle = { color?: string; backgroundColor?: string };

const SPAN = /^<span\s+(?:[^>]*?\s)?style\s*=\s*(?:"([^"]*)"|'([^']*)')[^>]*>$/i;
/** A name, a number, or a function of numbers: nothing that could load anything. */
const COLOUR =
  /^(?:#[0-9a-f]{3,8}|[a-z]{3,30}|(?:rgb|hsl|hwb|lab|lch|oklab|oklch)a?\([\d\s.,%/+-]+(?:deg|rad|turn)?[\d\s.,%/+-]*\))$/i;

const PROPERTIES: Record<string, keyof SpanStyle> = {
  color: "color",
  background: "backgroundColor",
  "background-color": "backgroundColor",
};

/** The colours of an inline span tag, or null when it sets none. */
export function parseInlineSpanStyle(tag: string): SpanStyle | null {
  const match = SPAN.exec(tag.trim());
  const style: SpanStyle = {};
  for (const declaration of (match?.[1] ?? match?.[2] ?? "").split(";")) {
    const colon = declaration.indexOf(":");
    const property = PROPERTIES[declaration.slice(0, Math.max(0, colon)).trim().toLowerCase()];
    const value = declaration
      .slice(colon + 1)
      .replace(/!important/i, "")
      .trim();
    if (property && COLOUR.test(value)) style[property] = value;
  }
  return style.color || style.backgroundColor ? style : null;
}

/** The style as it is drawn: letters without a ground of their own stay readable on the window's, light or dark. */
export function drawnSpanStyle(style: SpanStyle): SpanStyle {
  const { color, backgroundColor } = style;
  if (!color || backgroundColor) return style;
  return { color: `light-dark(oklch(from ${color} min(l, 0.5) c h), oklch(from ${color} max(l, 0.72) c h))` };
}
