type Channels = [red: number, green: number, blue: number];

const HEX_COLOUR = /^#([0-9a-f]{2})([0-9a-f]{2})([0-9a-f]{2})(?:[0-9a-f]{2})?$/i;
const STEPS = 20;
/** Backgrounds darker than this take lighter text. */
const DARK_LUMINANCE = 0.18;

/**
 * The colour, moved as little as needed toward black or white to be readable on every background.
 * Colours are `#rrggbb` or `#rrggbbaa`; the contrast ratio is that of WCAG 2, which leaves alpha out.
 */
export function ensureContrast(colour: string, backgrounds: readonly string[], ratio = 4.5): string {
  const channels = parseColour(colour);
  const parsed = backgrounds.map(parseColour);
  if (!channels || !parsed.every((background) => background !== null)) return colour;

  const luminances = parsed.map(luminance);
  const isReadable = (candidate: Channels) =>
    luminances.every((background) => contrast(luminance(candidate), background) >= ratio);
  if (isReadable(channels)) return colour;

  const mean = luminances.reduce((sum, value) => sum + value, 0) / luminances.length;
  const target = mean < DARK_LUMINANCE ? 255 : 0;
  const alpha = colour.slice(7);
  let candidate = channels;
  for (let step = 1; step <= STEPS && !isReadable(candidate); step++) {
    candidate = channels.map((channel) => Math.round(channel + ((target - channel) * step) / STEPS)) as Channels;
  }
  return `#${candidate.map((channel) => channel.toString(16).padStart(2, "0")).join("")}${alpha}`;
}

function parseColour(text: string): Channels | null {
  const match = HEX_COLOUR.exec(text);
  return match && (match.slice(1, 4).map((digits) => Number.parseInt(digits, 16)) as Channels);
}

function luminance(channels: Channels): number {
  const [red, green, blue] = channels.map((channel) => {
    const value = channel / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  }) as Channels;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(one: number, other: number): number {
  return (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05);
}
