export const WIREFRAME_DEVICES = [
  { id: "mobile", label: "Mobile", width: 390 },
  { id: "tablet", label: "Tablet", width: 768 },
  { id: "desktop", label: "Desktop", width: 1_280 },
] as const;

const NARROWEST = 240;

/** A whole number of pixels that the wireframe can have in the space there is. */
export const clampWireframeWidth = (width: number, available: number): number =>
  Math.max(NARROWEST, Math.min(Math.round(width), Math.floor(available)));

export function wireframeWidthLabel(width: number | null): string {
  if (width === null) return "Fit to panel";
  const device = WIREFRAME_DEVICES.find((preset) => preset.width === width);
  return device ? `${device.label} · ${width}px` : `${width}px`;
}
