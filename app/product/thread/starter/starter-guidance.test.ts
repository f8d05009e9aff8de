/*
 * Feeds preview states through `starterAppOf` into `starterGuidance`, for a project made from a
 * template, and compares the heading and the states of the steps. The length of the expected list
 * matters as much as its entries: three steps while the app comes up, two for a failure or an app
 * without an address, and one where there is no app.
 */
import { expect, test } from "vitest";
import type { PreviewApp, PreviewState } from "../../shell/services/environment/preview-service.ts";
import { starterAppOf, starterGuidance } from "./starter-guidance.ts";

/**
 * A primary app that is up, unless `fields` says otherwise: they are spread last and so win over
 * the defaults. Without `serviceFailure` the key is absent, as spreading undefined adds nothing.
 */
const web = (fields: Partial<PreviewApp>, serviceFailure?: string): PreviewState => ({
  status: "ready",
  apps: [{ name: "web", status: "up", exitCode: null, url: "http://127.0.0.1:4310", primary: true, ...fields }],
  ...(serviceFailure && { serviceFailure }),
});

test.each<[string, PreviewState | null, string, string[]]>([
  ["nothing is known yet", null, "Preparing Shop", ["done", "active", "waiting"]],
  ["its sandbox starts", { status: "starting", message: "…" }, "Preparing Shop", ["done", "active", "waiting"]],
  ["its app starts", web({ status: "starting" }), "Preparing Shop", ["done", "done", "active"]],
  ["its app is up", web({}), "Shop is running", ["done", "done", "done"]],
  ["its app has no address", web({ url: null }), "Shop is running", ["done", "done"]],
  ["its app ended", web({ status: "exited", exitCode: 1 }), "Shop did not start", ["done", "failed"]],
  ["Docker is off", { status: "unavailable", message: "Off." }, "Shop did not start", ["done", "failed"]],
  [
    "its database did not come",
    web({ status: "stopped" }, "Could not pull postgres:17-alpine."),
    "Shop did not start",
    ["done", "failed"],
  ],
  ["it has no app", { status: "none" }, "Shop is ready", ["done"]],
])("a new project says how it stands when %s", (_, preview, heading, states) => {
  // The preview's two flags and its obstacle are spread in, so each row passes through both
  // functions.
  const guidance = starterGuidance({ kind: "template", projectName: "Shop", ...starterAppOf(preview) });
  expect(guidance.heading).toBe(heading);
  expect(guidance.steps.map(({ state }) => state)).toEqual(states);
});
