import type { Component } from "vue";

type Row = {
  label: string;
  icon?: Component | undefined;
  testId?: string | undefined;
};

export type MenuAction = Row & {
  /** A text is the reason. It stands in the row, which can then be reached, but not chosen. */
  disabled?: boolean | string | undefined;
  /** A few words at the end of the row. */
  note?: string | undefined;
  /** The key hint; the keys themselves are the owner's to listen for. */
  keys?: string | undefined;
  description?: string | undefined;
  danger?: boolean | undefined;
  /** Given, the row is a switch that is on or off. */
  checked?: boolean | undefined;
  onSelect: () => void;
};

/** What a menu holds, from top to bottom. */
export type MenuEntry =
  | MenuAction
  | (Row & { disabled?: boolean | undefined; entries: MenuEntry[] })
  | { heading: string }
  /** What stands under its heading as one, also beside another group. */
  | { heading: string; group: MenuEntry[] }
  | "line";
