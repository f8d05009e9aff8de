/*
 * Checks how fillSlots places values and which mismatches it refuses.
 */
import { expect, test } from "vitest";
import { fillSlots } from "./text-slots.ts";

test("values stand in their slots as they are, and an empty line leaves with its slot", () => {
  const text = "A\n<!-- slot:intro -->\n\n<!-- slot:gone -->\n\nB [[name]] C [[name]]";
  // As a replacement string "$&" would insert the matched slot, so the name value shows that it is
  // taken literally. The empty value for gone leaves three line ends in a row, which shrink to
  // two.
  const filled = fillSlots("guide", text, { intro: "Hello\n", gone: "", name: "$& wor[[ld\n" });
  expect(filled).toBe("A\nHello\n\nB $& wor[[ld C $& wor[[ld");
});

test("a slot without a value and a value without a slot are faults", () => {
  expect(() => fillSlots("guide", "[[a]] [[b]]", { c: "" })).toThrow("guide: no fragment for a, b.");
  expect(() => fillSlots("guide", "[[a]]", { a: "", constructor: "" })).toThrow("guide: no slot for constructor.");
});
