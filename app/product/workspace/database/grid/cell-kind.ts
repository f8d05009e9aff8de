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

/** Wider than any cell. Laying out all of a long text, to show its beginning, holds up the scrolling. */
const MOST_CHARACTERS = 120;

/** What a cell of one line shows of a text. */
export const cellLine = (text: string): string =>
  text.length > MOST_CHARACTERS ? `${text.slice(0, MOST_CHARACTERS)}…` : text;
