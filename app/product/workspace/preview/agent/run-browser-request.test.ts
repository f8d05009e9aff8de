import { expect, test, vi } from "vitest";
import { type PreviewBrowserRequest, previewBrowserRequestSchema } from "#shared/preview-browser.ts";
import { type PreviewClient, runPreviewBrowserRequest } from "./run-browser-request.ts";

const lines = (count: number) => Array.from({ length: count }, (_, line) => `${line}`);
const steps = [
  { kind: "click", selector: "#buy" },
  { kind: "type", selector: "#size", value: "58" },
  { kind: "assert", text: "Bought" },
];

async function run(request: Record<string, unknown>, page: Partial<PreviewClient> = {}) {
  const settle = vi.fn(async () => {});
  const client: PreviewClient = {
    announce: () => {},
    openPreview: async () => {},
    setViewport: () => {},
    settle,
    navigate: async () => {},
    reload: async () => {},
    goBack: async () => {},
    runStep: async ({ kind }) => (kind === "evaluate" ? { value: "0123456789" } : {}),
    snapshot: async () => ({
      url: "http://shop/",
      title: "Shop",
      aria: "a".repeat(250_000),
      components: [],
      html: "h".repeat(500_000),
      viewport: { width: 390, height: 844, dpr: 2 },
    }),
    screenshot: async () => "/9j/",
    preset: "mobile-portrait",
    consoleLogs: () => lines(150),
    failedRequests: () => ["GET /hats → 404"],
    networkRequests: () => lines(3),
    ...page,
  };
  const answer = await runPreviewBrowserRequest(
    previewBrowserRequestSchema.parse(request) as PreviewBrowserRequest,
    client,
  );
  return { ...answer, settled: settle.mock.calls.length };
}

test("an agent sees what the page became, also after a step that failed, and no step follows that", async () => {
  const { result } = await run(
    { steps },
    {
      async runStep({ kind }) {
        if (kind === "type") throw new Error("No such field");
        return {};
      },
    },
  );
  expect(result).toMatchObject({
    ok: false,
    title: "Shop",
    viewport: { width: 390, preset: "mobile-portrait" },
    steps: [
      { index: 0, kind: "click", ok: true },
      { index: 1, kind: "type", ok: false, error: "No such field" },
    ],
    failedRequests: ["GET /hats → 404"],
    networkRequests: [],
  });
  expect(result.consoleLogs).toEqual(lines(150).slice(50));
  expect(result.html).toHaveLength(350_000);
});

test("a picture that fails leaves the rest of the answer", async () => {
  const screenshot = () => Promise.reject(new Error("Too large"));
  const { result } = await run({ steps, screenshot: true }, { screenshot });
  expect(result).toMatchObject({ ok: false, note: "Too large", title: "Shop", steps: [{}, {}, { ok: true }] });
});

test("a script that only reads is not waited for", async () => {
  const evaluate = { kind: "evaluate", expression: "1", result_limit: 4 };
  const { result, settled } = await run({ steps: [evaluate], capture_outline: false });
  expect(settled).toBe(0);
  expect(result).toMatchObject({ aria: "", url: "", evaluateResults: [{ index: 0, value: "0123", limit: 4 }] });
  expect((await run({ steps: [evaluate] })).settled).toBe(1);
});
