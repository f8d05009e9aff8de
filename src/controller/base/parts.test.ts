/*
 * Checks that `offerMethods` binds methods to their part and refuses a name already taken.
 */
import { expect, test } from "vitest";
import { offerMethods } from "./parts.ts";

class Counter {
  #count = 0;
  count(): number {
    return ++this.#count;
  }
}

test("what a part does is offered once, and no second part can take its name", () => {
  const owner = {} as { count(): number };
  offerMethods(owner, [new Counter()]);
  // Taken off its owner, `count` reaches `#count` only through that binding.
  const { count } = owner;
  expect([count(), owner.count()]).toEqual([1, 2]);
  expect(() => offerMethods(owner, [new Counter()])).toThrow("Two parts have a method named count.");
});
