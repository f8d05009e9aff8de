/*
 * Checks where addresses lead, first in the application's own router and then, for the first run,
 * in a small router with stand-alone routes. Memory histories keep the tests apart from a
 * browser's address.
 */
import { describe, expect, test } from "vitest";
import { createMemoryHistory, createRouter } from "vue-router";
import { leadFirstRun } from "./first-run.ts";
import { createAppRouter } from "./router.ts";

// The last row shows that the query and the hash survive the redirect.
test.each([
  ["/", "/new"],
  ["/settings", "/settings/ai"],
  ["/settings/conversation?x=1#y", "/settings/thread-defaults?x=1#y"],
])("%s leads to %s", async (path, place) => {
  const router = createAppRouter(createMemoryHistory());
  await router.push(path);
  expect(router.currentRoute.value.fullPath).toBe(place);
});

test("a section that the settings do not have is no page", () => {
  // `resolve` matches the address without going there, so no page has to load.
  const { name, fullPath } = createAppRouter(createMemoryHistory()).resolve("/settings/billing?x=1#y");
  expect([name, fullPath]).toEqual(["not-found", "/settings/billing?x=1#y"]);
});

describe("the first run", () => {
  const page = { render: () => null };
  // The answer comes in as a promise, so a test decides when it arrives.
  function start(answer: Promise<boolean>) {
    const router = createRouter({
      history: createMemoryHistory(),
      routes: [
        { path: "/setup", name: "ai-setup", component: page },
        { path: "/:page", component: page },
      ],
    });
    leadFirstRun(router, () => answer);
    return { router, path: () => router.currentRoute.value.path };
  }

  test("shows the page that was asked for, then the set-up, and that once", async () => {
    const { router, path } = start(Promise.resolve(true));
    await router.push("/threads");
    expect(path()).toBe("/threads");
    // Polled, since the lead to the set-up follows after the first navigation has ended.
    await expect.poll(path).toBe("/setup");
    await router.push("/new");
    // A timer fires after the promise callbacks that are already waiting, so a second lead would
    // have begun by now.
    await new Promise((resolve) => setTimeout(resolve));
    expect(path()).toBe("/new");
  });

  test.each<[string, string[], (answer: PromiseWithResolvers<boolean>) => void]>([
    ["the person has moved on", ["/threads", "/new"], ({ resolve }) => resolve(true)],
    ["it is no first run", ["/threads"], ({ resolve }) => resolve(false)],
    ["nobody knows", ["/threads"], ({ reject }) => reject(new Error("Stopped."))],
  ])("leads nowhere when %s", async (_name, visited, settle) => {
    const answer = Promise.withResolvers<boolean>();
    const { router, path } = start(answer.promise);
    // The answer is still open during these visits. In the first row it turns out true only when
    // `/threads` has been left for `/new`.
    for (const page of visited) await router.push(page);
    settle(answer);
    await new Promise((resolve) => setTimeout(resolve));
    expect(path()).toBe(visited.at(-1));
  });
});
