/*
 * Runs the sandbox and preview tools against a fake channel and checks what the model would read.
 * The channel hands out prepared answers for each endpoint in order and uses each one up, so the
 * order of the tool calls matters.
 */
import { expect, test } from "vitest";
import type { z } from "zod";
import { toolRun } from "#test/tool-calls.ts";

test("the tools for the thread's apps and preview speak with the application", async () => {
  const starting = { appsStarting: true, appsStartingStep: "Starting apps", apps: [], health: { web: "starting" } };
  const url = "https://env-1.shop.localhost:8443";
  const db = { name: "db", status: "error", note: "Its log says why." };
  const ready = {
    appsStarting: false,
    apps: [{ app: "web", url }],
    health: { web: "up", worker: "exited" },
    services: [db],
  };
  // The first SandboxStart takes one starting status. The second, with `wait`, takes the other,
  // pauses for one poll and then gets the ready one.
  const answers: Record<string, object[]> = {
    "sandbox-status": [starting, starting, ready].map((sandbox) => ({ sandbox })),
    "sandbox-logs": [{ text: "web: listening" }],
    "preview-browser-command": [{ ok: true, url, title: "Shop", aria: "- button", screenshotJpegB64: "/9j/" }],
  };
  const asked: object[] = [];
  const channel = {
    async post(path: string, fields: object, answer: z.ZodType) {
      asked.push(fields);
      // The tool's own schema parses each answer, so a prepared one that does not fit it fails the
      // test.
      return answer.parse(answers[path.split("/").at(-1)!]!.shift());
    },
  };
  const { call } = await toolRun({
    input: { sandboxContext: { serverUrl: "", token: "" }, livePreview: true },
    channel: channel as never,
  });

  expect((await call("SandboxStart", {})).text).toBe("Still under way: Starting apps.\nweb: starting");
  expect((await call("SandboxStart", { wait: true })).text).toBe(
    `web: up, ${url}\nworker: exited\ndb: error (Its log says why.)`,
  );
  expect((await call("SandboxLogs", {})).text).toBe("web: listening");
  const preview = await call("BrowserPreview", { steps: [{ kind: "reload" }], screenshot: true });
  // The screenshot must come as an image of its own and be gone from the JSON text.
  expect(preview).toMatchObject({
    ok: true,
    content: [{ text: JSON.stringify({ ok: true, url, title: "Shop", aria: "- button" }) }, { type: "image" }],
  });
  expect(asked.at(-1)).toEqual({ request: { steps: [{ kind: "reload" }], screenshot: true } });
});
