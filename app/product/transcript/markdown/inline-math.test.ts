/*
 * Checks which single dollars become `\(…\)` and which stay: prices, dollars that touch letters,
 * escaped or doubled ones and code.
 */
import { expect, test } from "vitest";
import { convertInlineMath } from "./inline-math.ts";

test.each([
  ["$x$ and **$y_1$**", "\\(x\\) and **\\(y_1\\)**"],
  ["$5 and $10", "$5 and $10"],
  ["between $5 and $x$", "between $5 and \\(x\\)"],
  ["$ x$, a$x$, $x$s", "$ x$, a$x$, $x$s"],
  ["`$x$`, $$z$$ and \\$x$", "`$x$`, $$z$$ and \\$x$"],
  ["```\n$x$\n```", "```\n$x$\n```"],
])("%s reads %s", (written, read) => {
  expect(convertInlineMath(written)).toBe(read);
});
