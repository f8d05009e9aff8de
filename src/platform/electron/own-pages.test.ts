/*
 * Asks a wrapped handler that replies with the origin header it saw, so each answer shows what
 * forOwnPages let through; a refusal has an empty body.
 */
import { expect, test } from "vitest";
import { forOwnPages } from "./own-pages.ts";

const serve = forOwnPages("tarn-local", async ({ headers }) => new Response(`from ${headers.get("origin")}`));
/**
 * Every request carries this header, and "from null" on a first load proves that it was removed.
 */
const pretended = { origin: "tarn-local://app" };

test.each([
  ["a window's first load", {}, "from null"],
  ["the window app", { initiatorOrigin: "tarn-local://app" }, "from tarn-local://app"],
  ["a document in a sandbox", { initiatorOrigin: "null" }, "from null"],
  ["a previewed app", { initiatorOrigin: "http://localhost:3000" }, ""],
  ["a scheme that begins alike", { initiatorOrigin: "tarn-local-2://app" }, ""],
])("%s", async (_name, shell, answer) => {
  const request = Object.assign(new Request("tarn-local://app/api/x", { headers: pretended }), shell);
  expect(await (await serve(request)).text()).toBe(answer);
});
