import type { ViewportPreset } from "../host/tab-state.ts";

/** The sizes in which a page can be shown, in pixels of the page. */
export const VIEWPORTS: Record<ViewportPreset, { label: string; width: number; height: number }> = {
  "mobile-portrait": { label: "Phone", width: 390, height: 844 },
  "mobile-landscape": { label: "Phone, turned", width: 844, height: 390 },
  "tablet-portrait": { label: "Tablet", width: 820, height: 1_180 },
  "tablet-landscape": { label: "Tablet, turned", width: 1_180, height: 820 },
  laptop: { label: "Laptop", width: 1_440, height: 900 },
};
