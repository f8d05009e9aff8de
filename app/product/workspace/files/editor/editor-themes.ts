/*
 * Resolves the page's CSS custom properties to hexadecimal colours and registers them with Monaco
 * as the themes `tarn-light` and `tarn-dark`. Each appearance is read on its own through a probe
 * element and a canvas of one pixel. The styles must therefore be in effect when
 * `defineEditorThemes` runs, and a later change to them shows only after it runs again.
 */
import type * as Monaco from "monaco-editor/editor.js";

/** The tokens of the look that the editor needs as hexadecimal colours. */
const TOKENS = [
  "ink",
  "quiet",
  "field",
  "shade",
  "press",
  "line",
  "edge",
  "wash",
  "tarn",
  "float",
  "code-string",
  "code-name",
  "danger",
  "attention",
] as const;
type Token = (typeof TOKENS)[number];

/** Gives the editor the window's own colours, once for light and once for dark. */
export function defineEditorThemes({ editor }: typeof Monaco): void {
  for (const appearance of ["light", "dark"] as const) {
    const colour = resolveTokens(appearance);
    // Token rules take six digits without the hash, so "#1a2b3cff" becomes "1a2b3c" and loses its
    // alpha. The `colors` further down take all eight digits.
    const rule = (token: string, foreground: Token, fontStyle = "") => ({
      token,
      foreground: colour[foreground].slice(1, 7),
      fontStyle,
    });
    // With `inherit` off, no token colours come from the base theme, so what no rule names falls
    // back to the one for "".
    editor.defineTheme(`tarn-${appearance}`, {
      base: appearance === "dark" ? "vs-dark" : "vs",
      inherit: false,
      rules: [
        rule("", "ink"),
        rule("comment", "quiet", "italic"),
        rule("keyword", "ink", "bold"),
        rule("keyword.operator", "ink"),
        rule("tag", "code-name"),
        rule("string", "code-string"),
        rule("regexp", "code-string"),
        rule("string.key", "code-name"),
        rule("attribute.value", "code-string"),
        rule("type.identifier", "code-name"),
        rule("entity.name.function", "code-name"),
      ],
      colors: {
        "editor.background": colour.field,
        "editor.foreground": colour.ink,
        "editorLineNumber.foreground": colour.quiet,
        "editorLineNumber.activeForeground": colour.ink,
        "editor.lineHighlightBackground": "#00000000",
        "editor.lineHighlightBorder": "#00000000",
        "editor.selectionBackground": colour.wash,
        "editor.inactiveSelectionBackground": colour.shade,
        "editor.findMatchBackground": colour.wash,
        "editor.findMatchHighlightBackground": colour.wash,
        "editorCursor.foreground": colour.tarn,
        "editorIndentGuide.background1": colour.line,
        "editorIndentGuide.activeBackground1": colour.edge,
        "editorBracketMatch.background": colour.press,
        "editorBracketMatch.border": "#00000000",
        "editorError.foreground": colour.danger,
        "editorWarning.foreground": colour.attention,
        "editorWidget.background": colour.float,
        "editorWidget.border": colour.line,
        "editorHoverWidget.background": colour.float,
        "editorHoverWidget.border": colour.line,
        "editorSuggestWidget.background": colour.float,
        "editorSuggestWidget.border": colour.line,
        "editorSuggestWidget.selectedBackground": colour.wash,
        "editorSuggestWidget.selectedForeground": colour.ink,
        "editorSuggestWidget.highlightForeground": colour.tarn,
        "editorSuggestWidget.focusHighlightForeground": colour.tarn,
        "input.background": colour.field,
        "input.border": colour.edge,
        focusBorder: colour.tarn,
        "scrollbarSlider.background": colour.press,
        "scrollbarSlider.hoverBackground": colour.press,
        "scrollbarSlider.activeBackground": colour.press,
        "widget.shadow": "#00000000",
      },
    });
  }
}

function resolveTokens(appearance: "light" | "dark"): Record<Token, string> {
  const probe = document.createElement("span");
  // The scheme is set on the probe alone, so a token that uses `light-dark()` resolves for the
  // wanted appearance, whatever the page shows at the moment.
  probe.style.colorScheme = appearance;
  // Custom properties resolve only for an element that is in the document.
  document.body.append(probe);
  const canvas = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  const hex = (token: Token): string => {
    probe.style.color = `var(--${token})`;
    // Without clearing, a translucent colour would blend with the one drawn before it.
    canvas.clearRect(0, 0, 1, 1);
    canvas.fillStyle = getComputedStyle(probe).color;
    canvas.fillRect(0, 0, 1, 1);
    const bytes = canvas.getImageData(0, 0, 1, 1).data;
    // The bytes are red, green, blue and alpha: 255, 0, 10, 255 gives "#ff000aff". Without the
    // padding, 0 and 10 would take one digit each and shift the rest.
    return `#${[...bytes].map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
  };
  const colours = Object.fromEntries(TOKENS.map((token) => [token, hex(token)])) as Record<Token, string>;
  probe.remove();
  return colours;
}
