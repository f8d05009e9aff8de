/*
 * Writes logged values as one line of console text, joined by spaces, with errors and elements
 * spelled out and other kinds shown by their own `value`.
 */
import type { SerializedValue } from "#shared/preview-messages.ts";
import type { ConsoleEntry } from "../host/page-log.ts";

/** A value that the page logged, as a console shows it. */
export function valueText(value: SerializedValue): string {
  switch (value.kind) {
    case "error":
      // Some browsers leave the message out of the stack; then name and message are shown instead.
      return value.stack.includes(value.message) ? value.stack : `${value.name}: ${value.message}`;
    case "element": {
      const classes = value.className.trim().split(/\s+/).filter(Boolean);
      return `<${value.tag}${value.id && `#${value.id}`}${classes.map((name) => `.${name}`).join("")}>`;
    }
    default:
      return value.value;
  }
}

export const consoleText = ({ args }: Pick<ConsoleEntry, "args">): string => args.map(valueText).join(" ");
