import type { Component } from "vue";
import type { IconName } from "./icons.ts";
import type { Tone } from "./tones.ts";

/** One thing that a finder found. */
export type FinderRow = {
  /** Unique in the finder. */
  id: string;
  label: string;
  icon?: IconName | Component | undefined;
  /** How it stands, as a mark in place of the icon. */
  tone?: Tone | undefined;
  live?: boolean | undefined;
  /** A short word beside the label. */
  hint?: string | undefined;
  description?: string | undefined;
  /** Stands at the right. */
  note?: string | undefined;
  /** The keys that choose it. */
  keys?: string | undefined;
  /** It is what the window shows now. */
  current?: boolean | undefined;
  onSelect: () => unknown;
};

export type FinderGroup = { name: string; rows: readonly FinderRow[]; loading?: boolean | undefined };
