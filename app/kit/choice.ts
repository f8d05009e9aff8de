import type { Component } from "vue";

/** One of the values that a select, a radio group or a list offers. */
export type Choice<Value> = {
  value: Value;
  label: string;
  description?: string | undefined;
  /** A few words beside the label. */
  note?: string | undefined;
  /** Further words by which a list's search finds it. */
  keywords?: string | undefined;
  icon?: Component | undefined;
  disabled?: boolean | undefined;
  /** Choices of one group stand together under its name. */
  group?: string | undefined;
};

/** The choices under the names of their groups, in the order in which the groups first appear. */
export function grouped<Value>(choices: readonly Choice<Value>[]): { name: string; choices: Choice<Value>[] }[] {
  return [...Map.groupBy(choices, (choice) => choice.group ?? "")].map(([name, members]) => ({
    name,
    choices: members,
  }));
}
