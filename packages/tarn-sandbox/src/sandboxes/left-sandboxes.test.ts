/*
 * Takes one archived and one abandoned thread through `removeLeft`, checking that it refuses until
 * the thread is left and no terminal is open.
 */
import { expect, test } from "vitest";
import { scriptedSandbox, THREAD } from "#test/scripted-sandbox.ts";

test.each(["archived", "abandoned"] as const)(
  "the containers of a thread that is %s go, but not under somebody's terminal",
  async (left) => {
    const { engine, news, world } = scriptedSandbox("apps: {web: {port: 3000, startup: serve}}");
    await engine.start(THREAD);
    expect(await engine.removeLeft()).toBe(false);
    world[left] = true;
    if (left === "archived") {
      // It may be restored in a moment.
      expect(await engine.removeLeft()).toBe(false);
      await engine.sweep();
    }
    world.terminals = true;
    expect(await engine.removeLeft()).toBe(false);
    world.terminals = false;
    // Reading the news also empties it, so the check after the removal sees nothing older.
    news();
    expect(await engine.removeLeft()).toBe(true);
    expect(news()).toEqual(["removed container"]);
    expect(await engine.removeLeft()).toBe(false);
  },
);
