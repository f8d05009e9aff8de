import { expect, test } from "vitest";
import type { NetworkEntry } from "../host/page-log.ts";
import { consoleLines, networkEntryLine } from "./page-lines.ts";

const LOGIN: NetworkEntry = {
  id: "r1",
  method: "POST",
  url: "https://ann:hunter2@shop.localhost/login?size=58&token=hunter2#key=hunter2",
  status: 200,
  ok: true,
  durationMs: 12.4,
  error: null,
  startedAt: 0,
  endedAt: 12,
  requestHeaders: { Accept: "text/html", Cookie: "sid=hunter2", Authorization: "Bearer hunter2" },
  requestBody: { kind: "text", text: "name=ann&password=hunter2" },
  responseHeaders: {},
  responseBody: { kind: "text", text: '{"name":"ann","session":{"id":"hunter2"}}', contentType: "application/json" },
};

test("agents are told of requests, but not of the secrets in them", () => {
  const line = networkEntryLine(LOGIN, true);
  expect(line).toMatch(/^POST https:\/\/shop.localhost\/login\?size=58&token=\[redacted\].* → 200 \(12ms\)\n/);
  expect(line).toContain("name=ann");
  expect(line).toContain('"name":"ann"');
  const form: NetworkEntry = { ...LOGIN, requestBody: { kind: "formdata", entries: [["apiKey", "hunter2"]] } };
  const cut: NetworkEntry = {
    ...LOGIN,
    responseBody: { kind: "text", text: '{"a":1,"token":{"b":"hunter2"…[truncated]', contentType: "" },
  };
  expect([line, networkEntryLine(form, true), networkEntryLine(cut, true)].join()).not.toContain("hunter2");
});

test("agents read what was logged in the order of its time, with the errors that nobody caught", () => {
  const args = [
    { kind: "primitive" as const, value: "Saved" },
    { kind: "json" as const, value: '{"password":"hunter2"}' },
  ];
  const error = { message: "No hats", source: "shop.js:3", path: "/", timestamp: 1 };
  expect(consoleLines([{ id: "c1", level: "info", args, ts: 2 }], [error])).toEqual([
    "uncaught: No hats (shop.js:3)",
    'info: Saved {"password":"[redacted]"}',
  ]);
});
