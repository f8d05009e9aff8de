/*
 * Reads the colour tokens out of `tokens.css` and checks that inks and marks contrast enough with
 * their grounds, in both schemes and both diff palettes. A token's text is resolved by `token`,
 * turned into linear light by `fromOklch`, laid on the sheet by `over` where it is a ground, and
 * measured by `contrast`.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { statusTones } from "./tones.ts";

/** Linear red, green, blue and alpha. */
type Colour = [number, number, number, number];

const css = readFileSync(new URL("tokens.css", import.meta.url), "utf8");
type Values = ReadonlyMap<string, string>;
/**
 * A name declared more than once keeps its last value, as a later entry replaces an earlier one in
 * the `Map`.
 */
const valuesOf = (css: string): Values =>
  new Map([...css.matchAll(/--([\w-]+):\s*([^;]+);/g)].map(([, name, value]) => [name!, value!]));
/** Those of the usual diffs, and with the other colours in their place. */
const palettes = [valuesOf(css.replace(/:root\.diffs-blue-orange \{[^}]*\}/, "")), valuesOf(css)];

/**
 * Goes from lightness, chroma and hue in degrees through cubed cone responses to linear sRGB,
 * clipping what lies outside it. The pattern reads neither signs nor percent marks, so parts must
 * be plain positive numbers: `oklch(1 0 0)` gives 1 in each channel, which is white.
 */
function fromOklch(text: string): Colour {
  const [l, c, hue, alpha = 1] = text.match(/[\d.]+/g)!.map(Number) as [number, number, number, number?];
  const a = c * Math.cos((hue * Math.PI) / 180);
  const b = c * Math.sin((hue * Math.PI) / 180);
  const long = (l + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const medium = (l - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const short = (l - 0.0894841775 * a - 1.291485548 * b) ** 3;
  const clip = (channel: number) => Math.min(1, Math.max(0, channel));
  return [
    clip(4.0767416621 * long - 3.3077115913 * medium + 0.2309699292 * short),
    clip(-1.2684380046 * long + 2.6097574011 * medium - 0.3413193965 * short),
    clip(-0.0041960863 * long - 0.7034186147 * medium + 1.707614701 * short),
    alpha,
  ];
}

/**
 * Follows a value that is wholly one `var(--…)` to the token it names. Otherwise the first `oklch`
 * stands for light and the last for dark, so a single colour serves both.
 */
function token(values: Values, name: string, scheme: "light" | "dark"): Colour {
  const value = values.get(name);
  if (!value) throw new Error(`No token --${name}`);
  const other = /^var\(--([\w-]+)\)$/.exec(value);
  if (other) return token(values, other[1]!, scheme);
  return fromOklch(value.match(/oklch\([^)]+\)/g)!.at(scheme === "light" ? 0 : -1)!);
}

/** Thinned ink as a browser lays it on a ground: mixed after the gamma curve. */
function over(top: Colour, ground: Colour): Colour {
  // Channels arrive linear, so they are encoded, mixed and decoded again. White at alpha 0.5 on
  // black mixes to 0.5, which is about 0.214 in linear light.
  const gamma = (x: number) => (x <= 0.0031308 ? 12.92 * x : 1.055 * x ** (1 / 2.4) - 0.055);
  const linear = (x: number) => (x <= 0.04045 ? x / 12.92 : ((x + 0.055) / 1.055) ** 2.4);
  const mix = (i: 0 | 1 | 2) => linear(gamma(top[i]) * top[3] + gamma(ground[i]) * (1 - top[3]));
  return [mix(0), mix(1), mix(2), 1];
}

/**
 * The WCAG contrast ratio. Sorting the luminances makes the order of the arguments irrelevant;
 * white and black give 1.05 / 0.05 = 21.
 */
function contrast(one: Colour, other: Colour): number {
  const [dark, light] = [one, other].map(([r, g, b]) => 0.2126 * r + 0.7152 * g + 0.0722 * b).sort((a, b) => a - b);
  return (light! + 0.05) / (dark! + 0.05);
}

const pairs = (inks: string[], grounds: string[]) => inks.flatMap((ink) => grounds.map((ground) => [ink, ground]));
/**
 * A tone added to `statusTones` is checked at once, and fails in `token` unless its plain, `-soft`
 * and `-mark` tokens exist.
 */
const tones = Object.keys(statusTones);
const text = [
  ...pairs(
    ["ink", "quiet", "tarn", "add", "del", "code-string", "code-name", ...tones],
    ["sheet", "field", "float", "wash", "shade"],
  ),
  ...tones.map((tone) => [tone, `${tone}-soft`]),
  ...pairs(["ink", "quiet", "code-string", "code-name"], ["add-ground", "del-ground", "add-word", "del-word"]),
  ...pairs(["on-tarn"], ["tarn", "tarn-press"]),
  ...pairs(["on-danger"], ["danger-fill", "danger-press"]),
  ...pairs(["ink", "quiet"], ["press"]),
  ["add", "add-ground"],
  ["del", "del-ground"],
];
const marks = [
  ...pairs(["edge", ...tones.map((tone) => `${tone}-mark`)], ["sheet", "field"]),
  ...pairs(["tarn"], ["sheet", "wash"]),
];

test.each([
  ["light", "text", text, 4.5],
  ["dark", "text", text, 4.5],
  ["light", "edges and marks", marks, 3],
  ["dark", "edges and marks", marks, 3],
] as const)("in %s colours, %s stand out from each ground", (scheme, _, list, least) => {
  // Failing pairs are gathered so that one run names them all. The unrounded ratio decides: 4.496
  // fails as text although it is printed as 4.50.
  const tooLow = palettes.flatMap((values) =>
    list.flatMap(([ink, ground]) => {
      const colour = (name: string) => token(values, name, scheme);
      const ratio = contrast(colour(ink!), over(colour(ground!), colour("sheet")));
      return ratio < least ? [`${ink} on ${ground}: ${ratio.toFixed(2)}`] : [];
    }),
  );
  expect(tooLow).toEqual([]);
});
