export type PictureState = {
  scale: number;
  x: number;
  y: number;
  frameHeight: number;
};

type LayoutInput = {
  /** The size of the picture itself. */
  width: number;
  height: number;
  /** The space for it. */
  containerWidth: number;
  containerHeight: number;
  fit: boolean;
  full: boolean;
};

const MOST_HEIGHT = 540;
const LEAST_HEIGHT = 180;
const SCALE = { most: 1.15, least: 0.75, fitted: 0.1 };

const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/** Puts a picture into its frame: readable, and whole where it fits or has to. */
export function layoutMermaid(input: LayoutInput): PictureState {
  const { width, height, containerWidth, containerHeight, full } = input;
  const padding = containerWidth < 480 ? 16 : 32;
  const room = containerWidth - 2 * padding;
  const available = (full ? containerHeight : MOST_HEIGHT) - 2 * padding;
  const least = input.fit || full ? SCALE.fitted : SCALE.least;
  const scale = clamp(Math.min(room / width, available / height), least, SCALE.most);

  const drawn = { width: width * scale, height: height * scale };
  const frameHeight = full ? containerHeight : clamp(drawn.height + 2 * padding, LEAST_HEIGHT, MOST_HEIGHT);
  const centred = (size: number, space: number) => (size <= space - 2 * padding ? (space - size) / 2 : padding);
  return { scale, x: centred(drawn.width, containerWidth), y: centred(drawn.height, frameHeight), frameHeight };
}

/** What the wheel does over a diagram. */
export function mermaidWheelAction(
  { ctrlKey, metaKey }: Pick<WheelEvent, "ctrlKey" | "metaKey">,
  panMode: boolean,
): "zoom" | "pan" | "scroll" {
  if (ctrlKey || metaKey) return "zoom";
  return panMode ? "pan" : "scroll";
}
