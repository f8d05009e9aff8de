/** The colours of command output, in a terminal and in the transcript alike. */
export const ansiPalette = {
  background: "var(--field)",
  foreground: "var(--ink)",
  dim: "var(--quiet)",
  ansi: [
    "var(--ink)",
    "var(--del)",
    "var(--add)",
    "var(--attention)",
    "var(--active)",
    "var(--review)",
    "var(--research)",
    "var(--quiet)",
    "var(--quiet)",
    "var(--danger)",
    "var(--success)",
    "var(--attention)",
    "var(--active)",
    "var(--review)",
    "var(--research)",
    "var(--ink)",
  ],
} as const;

/**
 * Styles are never changed in place: each step makes a new object, so `PLAIN_ANSI` can be shared
 * as the start and the reset.
 */
export type AnsiStyle = {
  readonly fg: string | null;
  readonly bg: string | null;
  readonly bold: boolean;
  readonly faint: boolean;
  readonly italic: boolean;
  readonly underline: boolean;
  readonly inverse: boolean;
  readonly strike: boolean;
};

export const PLAIN_ANSI: AnsiStyle = {
  fg: null,
  bg: null,
  bold: false,
  faint: false,
  italic: false,
  underline: false,
  inverse: false,
  strike: false,
};

/**
 * Codes that switch something on or off without naming a colour. 22 ends both bold and faint, and
 * 0 puts back every field at once.
 */
const CHANGES: Record<number, Partial<AnsiStyle>> = {
  0: PLAIN_ANSI,
  1: { bold: true },
  2: { faint: true },
  3: { italic: true },
  4: { underline: true },
  7: { inverse: true },
  9: { strike: true },
  22: { bold: false, faint: false },
  23: { italic: false },
  24: { underline: false },
  27: { inverse: false },
  29: { strike: false },
  39: { fg: null },
  49: { bg: null },
};

/** The style after the parameters of one SGR sequence. */
export function applySgrParameters(style: AnsiStyle, parameters: string): AnsiStyle {
  // An empty parameter counts as 0, so a sequence without parameters resets the style.
  const codes = parameters.split(/[;:]/).map((code) => (code === "" ? 0 : Number(code)));
  let next = style;
  for (let at = 0; at < codes.length; at++) {
    const code = codes[at]!;
    if (code === 38 || code === 48) {
      // The codes that follow belong to this colour and are skipped through `used`; otherwise the
      // 5 in `38;5;1` would be read as a code of its own.
      const { colour, used } = extendedColour(codes.slice(at + 1));
      if (colour) next = { ...next, [code === 38 ? "fg" : "bg"]: colour };
      at += used;
      continue;
    }
    // Background codes lie 10 above those of the foreground, so both share one lookup. 41 becomes
    // 31 and gives index 1; 101 becomes 91 and gives index 9. Other codes end at -1 and go to
    // `CHANGES`.
    const field = (code >= 30 && code <= 37) || (code >= 90 && code <= 97) ? "fg" : "bg";
    const base = field === "fg" ? code : code - 10;
    const index = base >= 90 && base <= 97 ? base - 82 : base >= 30 && base <= 37 ? base - 30 : -1;
    if (index >= 0) next = { ...next, [field]: ansiPalette.ansi[index]! };
    else if (Object.hasOwn(CHANGES, code)) next = { ...next, ...CHANGES[code] };
  }
  return next;
}

/** A colour of 256, or one of its own. A broken form takes all that is left. */
function extendedColour(codes: readonly number[]): { colour: string | null; used: number } {
  const [form, ...values] = codes;
  const isByte = (value: number | undefined): value is number => value !== undefined && value >= 0 && value <= 255;
  // A value out of range gives no colour but is still consumed, so the style keeps the colour it
  // had.
  if (form === 5)
    return { colour: isByte(values[0]) ? indexedColour(values[0]) : null, used: Math.min(2, codes.length) };
  if (form === 2) {
    const rgb = values.slice(0, 3);
    return {
      colour: rgb.length === 3 && rgb.every(isByte) ? `rgb(${rgb.join(" ")})` : null,
      used: Math.min(4, codes.length),
    };
  }
  return { colour: null, used: codes.length };
}

function indexedColour(index: number): string {
  // The first 16 come from the palette and so follow the theme; the rest are fixed values.
  if (index < 16) return ansiPalette.ansi[index]!;
  // The last 24 are greys, from 8 at index 232 to 238 at index 255.
  if (index >= 232)
    return `rgb(${Array(3)
      .fill(8 + 10 * (index - 232))
      .join(" ")})`;
  // The steps of the 6×6×6 colour cube are 0, 95, 135, 175, 215 and 255.
  const level = (step: number) => (step === 0 ? 0 : 55 + 40 * step);
  const place = index - 16;
  // Index 196 is place 180, which gives steps 5, 0, 0 and so `rgb(255 0 0)`.
  return `rgb(${[Math.floor(place / 36), Math.floor(place / 6) % 6, place % 6].map(level).join(" ")})`;
}

/** The inline style of a piece of text. */
export function ansiStyleCss(style: AnsiStyle): string {
  // Faint shows only on text without a colour of its own.
  let colour = style.fg ?? (style.faint ? ansiPalette.dim : null);
  let ground = style.bg;
  // Text and ground change places. A missing one needs its default here, or inverse would not show
  // on plain text.
  if (style.inverse) [colour, ground] = [ground ?? ansiPalette.background, colour ?? ansiPalette.foreground];
  // Both lines go into one `text-decoration`, since a second declaration would override the first.
  const lines = [style.underline && "underline", style.strike && "line-through"].filter(Boolean);
  return [
    colour && `color:${colour}`,
    ground && `background-color:${ground}`,
    style.bold && "font-weight:bold",
    style.italic && "font-style:italic",
    lines.length > 0 && `text-decoration:${lines.join(" ")}`,
  ]
    .filter(Boolean)
    .join(";");
}

export type AnsiRun = { text: string; css: string };

// biome-ignore lint/complexity/useRegexLiterals: the control characters are easier to read as escapes.
const SEQUENCE = new RegExp(
  "\\u001b(?:\\[([\\d;:]*)m|\\[[\\d;?<=>!]*[ -/]*[@-~]|\\][^\\u0007\\u001b]*(?:\\u0007|\\u001b\\\\)|[ -/]+[0-~]|[0-Z\\\\-~])",
  "g",
);

/** Cuts command output into pieces of one style. What moves the cursor or names the window is left out. */
export function ansiRuns(output: string): AnsiRun[] {
  const runs: AnsiRun[] = [];
  let style = PLAIN_ANSI;
  let from = 0;
  const add = (text: string) => {
    if (!text) return;
    const css = ansiStyleCss(style);
    const last = runs.at(-1);
    // Neighbours that look the same are joined, even when a dropped sequence stood between them.
    if (last?.css === css) last.text += text;
    else runs.push({ text, css });
  };
  for (const match of output.matchAll(SEQUENCE)) {
    // Text before the sequence is added first, while `style` is still the one it was written in.
    add(output.slice(from, match.index));
    from = match.index + match[0].length;
    // Only colour and style sequences fill the first group. It may be an empty string, which means
    // a reset, so the test is for undefined.
    if (match[1] !== undefined) style = applySgrParameters(style, match[1]);
  }
  add(output.slice(from));
  return runs;
}

const NAMES = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"];

/** The same colours for a terminal, which needs them as values: `read` gives the value of a variable. */
export function ansiTerminalTheme(read: (variable: string) => string): Record<string, string> {
  // Takes the bare name out, as `--del` from `var(--del)`. Each palette entry used here must have
  // that form, or this throws.
  const value = (colour: string) => read(/var\((.+)\)/.exec(colour)![1]!);
  // The bright colours stand 8 places after the plain ones: `red` is entry 1 and `brightRed` entry
  // 9.
  const named = NAMES.flatMap((name, index) => [
    [name, value(ansiPalette.ansi[index]!)],
    [`bright${name[0]!.toUpperCase()}${name.slice(1)}`, value(ansiPalette.ansi[index + 8]!)],
  ]);
  const [background, foreground] = [value(ansiPalette.background), value(ansiPalette.foreground)];
  return { background, foreground, cursor: foreground, cursorAccent: background, ...Object.fromEntries(named) };
}
