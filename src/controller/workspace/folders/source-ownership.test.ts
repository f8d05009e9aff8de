/*
 * Checks the order in which `SourceOwnership` starts claims, and when it frees or refuses them.
 * Two tests use the helper, whose claims stay open until ended by name, so that the shared list of
 * starts shows which ones waited; the others call `run` directly.
 */
import { expect, test } from "vitest";
import { SourceOwnership } from "./source-ownership.ts";

/** Claims that last until the test ends them, and the names of those that started. */
function claims() {
  const ownership = new SourceOwnership();
  const started: string[] = [];
  const endings = new Map<string, () => void>();
  // `setImmediate` fires after the pending promise callbacks, so a claim that may start is in the
  // list before it is read.
  const settled = () => new Promise(setImmediate);
  return {
    async claim(...roots: string[]) {
      const { promise, resolve } = Promise.withResolvers<void>();
      const name = roots.join(" ");
      endings.set(name, resolve);
      // Not awaited, since a claim that has to wait would block the test.
      void ownership.run(roots, () => {
        started.push(name);
        return promise;
      });
      await settled();
      return started;
    },
    async end(name: string) {
      endings.get(name)!();
      await settled();
      return started;
    },
  };
}

test("folders that lie in one another have one owner at a time, in the order of asking", async () => {
  const { claim, end } = claims();
  for (const root of ["/p", "/p/a", "/q"]) await claim(root);
  expect(await claim("/p/b")).toEqual(["/p", "/q"]);
  // `/p/a` and `/p/b` both overlap `/p` but not each other, so one ending starts both.
  expect(await end("/p")).toEqual(["/p", "/q", "/p/a", "/p/b"]);
});

test("a later claim never passes an older one that it overlaps", async () => {
  const { claim, end } = claims();
  await claim("/a");
  // Held back by `/a/x` alone, yet its free `/b` makes the later `/b/y` wait too.
  await claim("/b", "/a/x");
  await claim("/b/y");
  // "/ab" only looks like a neighbour of "/a".
  expect(await claim("/ab")).toEqual(["/a", "/ab"]);
  expect(await end("/a")).toEqual(["/a", "/ab", "/b /a/x"]);
  expect(await end("/b /a/x")).toEqual(["/a", "/ab", "/b /a/x", "/b/y"]);
});

test("a claim ends with its action, whatever comes of it", async () => {
  const ownership = new SourceOwnership();
  await expect(
    ownership.run(["/p"], () => {
      throw new Error("failed");
    }),
  ).rejects.toThrow("failed");
  // Would hang if the failed claim still held `/p`.
  expect(await ownership.run(["/p"], () => "free again")).toBe("free again");
});

test("only resolved folders can be claimed", async () => {
  for (const roots of [[], ["p"], ["/p/../q"], ["/p", "/q/"]])
    await expect(new SourceOwnership().run(roots, () => {})).rejects.toThrow(
      "Source ownership requires resolved absolute directory paths.",
    );
});
