import type { CellKind } from "../rows/cell-values.ts";

const CLASSES: Record<CellKind, string> = {
  null: "text-quiet italic",
  number: "",
  boolean: "",
  json: "text-code-string",
  timestamp: "",
  text: "",
};

/** How a value of a kind looks, wherever it stands. */
export const cellKindClass = (kind: CellKind): string => CLASSES[kind];
