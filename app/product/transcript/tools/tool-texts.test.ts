/*
 * Pins down the exact wording that a transcript shows for tool calls: headlines, summaries while
 * running and afterwards, counted summaries, copied text, labels for display and search, and the
 * lines for browser steps. Small builders make a call from a name and arguments, so a table row
 * holds little more than an input and the literal text expected. Nothing is rendered or run; a
 * change of wording, punctuation or spacing is enough to fail here.
 */
import { expect, test } from "vitest";
import type { ToolCall } from "#shared/events/tools.ts";
import { browserPreviewRequest, browserStepDetail } from "./browser-tools.ts";
import { toolCallText } from "./tool-details.ts";
import { toolCallHeadline } from "./tool-headline.ts";
import { labelToolCall, toolCallSearchLabel } from "./tool-labels.ts";
import { commandSummary, countedToolSummary, todoProgressLine, toolSummaryLine } from "./tool-summaries.ts";

type Call = Pick<ToolCall, "name" | "originalName" | "args">;
const call = (name: string, args: Record<string, unknown> = {}): Call =>
  /^[A-Z]/.test(name) && name !== "AskUser" && name !== "Todo"
    ? { name: name as ToolCall["name"], args }
    : { name: "Fallback", originalName: name, args };

/**
 * The null result stands for a call without an answer yet, so these headlines come from the name
 * and arguments alone.
 */
const headlineOf = (given: Call) => toolCallHeadline({ call: { id: "1", startedAt: 0, ...given }, result: null });

/**
 * Each pair is the status first, then the text.
 */
const todo = (...items: [string, string][]) => ({ items: items.map(([status, text]) => ({ status, text })) });

// A patch without file markers falls back to the tool's name, and the number among the queries is
// dropped. A prompt of 80 characters stays whole, while one of 100 is cut to 77 and an ellipsis.
// The blank question is neither shown nor counted, so four questions give one and "+2 more". An
// entry in progress with blank text is passed over for the last finished one.
test.each([
  [call("Bash", { cmd: "ls" }), "ls"],
  [call("ApplyPatch", { patch: "*** Update File: a\n*** Delete File: b" }), "patch · 2 files"],
  [call("ApplyPatch", { patch: "nothing" }), "apply_patch"],
  [call("WebSearch", { queries: ["a", 1, "b"] }), "a, b"],
  [call("Task", { prompt: "x".repeat(100) }), `${"x".repeat(77)}…`],
  [call("Task", { prompt: "x".repeat(80) }), "x".repeat(80)],
  [
    call("AskUser", {
      questions: [{ question: " " }, { question: "One?" }, { question: "Two?" }, { question: "Three?" }],
    }),
    "One? (+2 more)",
  ],
  [call("Todo", todo(["pending", "Test"])), "Starting Test"],
  [call("Todo", todo(["in_progress", " "], ["done", "Read"], ["done", "Write"])), "Finished Write"],
  [call("codesearch", { repo: "shop" }), "search · shop"],
  [call("browserpreview", { tabAction: "list" }), "List tabs"],
  [call("linear__create_issue", { title: "Old table" }), "Create issue · Old table"],
  [call("structuraledit"), "Structural edit"],
])("%o is headed %s", (given, headline) => {
  expect(headlineOf(given)).toBe(headline);
});

// Each row holds the call, its text while running and its text afterwards. Some calls read the
// same in both, and the repeated spaces in the git command come out as one.
test.each([
  [call("Read", { file_path: "src/a.ts" }), "Reading src/a.ts", "Read src/a.ts"],
  [call("Grep"), "Searching the codebase", "Searched the codebase"],
  [call("Bash", { command: "git   status" }), "Checking git status", "Checked git status"],
  [call("WebFetch", { url: "https://example.com" }), "Opened https://example.com", "Opened https://example.com"],
  [call("Task"), "Sub-agent investigating", "Asked a sub-agent to investigate"],
  [call("Task", { workstreams: [{}, {}] }), "2 sub-agents investigating", "Asked 2 sub-agents to investigate"],
  [call("Todo", todo(["pending", "Test"])), "Queued Test", "Queued Test"],
  [call("Todo"), "Updated the checklist", "Updated the checklist"],
  [
    call("thread__set_thread_title", { title: "Tax" }),
    "Thread: Set thread title · Tax",
    "Thread: Set thread title · Tax",
  ],
])("%o is told as it runs and afterwards", (given, running, finished) => {
  expect([toolSummaryLine(given, true), toolSummaryLine(given)]).toEqual([running, finished]);
});

test("commands are told by what they are for", () => {
  // The first command has two parts and is told by its type check. "contest" contains "test"
  // inside a word, which must not count as a test run. The arrow passes on the command alone,
  // since map would also hand over the index.
  const told = ["pnpm vue-tsc && pnpm vitest", "npm run lint", "npm i", "cat contest.txt", undefined].map((one) =>
    commandSummary(one),
  );
  expect(told).toEqual([
    "Checked types",
    "Checked code style",
    "Installed dependencies",
    "Ran a command",
    "Ran a command",
  ]);
});

test("calls of one kind are counted", () => {
  // With "as const" each pair stays a tuple with a literal name, which a plain array of strings
  // and numbers would lose.
  const counted = [
    ["Grep", 1],
    ["Grep", 2],
    ["ApplyPatch", 2],
    ["WebSearch", 3],
    ["Read", 0],
    ["Verify", 1],
    ["Verify", 4],
  ] as const;
  expect(counted.map(([family, count]) => countedToolSummary(family, count))).toEqual([
    "Ran 1 search",
    "Ran 2 searches",
    "Applied 2 patches",
    "Searched the web 3 times",
    "Read 0 files",
    "Verify",
    "Verify ×4",
  ]);
  // Items that are no list give null, not an error.
  expect(todoProgressLine({ items: "none" })).toBeNull();
});

test("the call of a server's tool is copied with all that it was asked and answered", () => {
  const textOf = (args: Record<string, unknown>) =>
    toolCallText({
      call: { id: "1", startedAt: 0, ...call("linear__create_issue", args) },
      result: { id: "1", ok: true, result: "Done", elapsedMs: 1 },
    });
  const args = { title: "Old table", team: "Shop" };
  expect(textOf(args)).toBe(
    `Linear: Create issue\nraw: linear__create_issue\nargs:\n${JSON.stringify(args, null, 2)}\n\nDone`,
  );
  // Without arguments the "args:" heading goes too, and the answer follows the raw name after one
  // blank line.
  expect(textOf({})).toBe("Linear: Create issue\nraw: linear__create_issue\n\nDone");
});

test("an agent that looks for tools and calls them by their ids shows what it called", () => {
  const label = (rawName: string, callArgs = {}) => {
    const { serverLabel, actionLabel, rawName: raw } = labelToolCall({ rawName, callArgs })!;
    return [serverLabel, actionLabel, raw];
  };
  expect(label("McpToolSearch")).toEqual(["MCP tools", "Search", null]);
  expect(label("toolcall", { toolIds: ["github__get_pr", "b"] })).toEqual(["GitHub", "Get pr", "github__get_pr"]);
  // Without ids there is no tool to name, so the call itself is shown.
  expect(label("toolcall")).toEqual(["MCP", "Call", "ToolCall"]);
  expect(label("mcptoolschema", { toolId: "wiki_search" })).toEqual(["Wiki", "Schema · Search", "wiki_search"]);
  expect(toolCallSearchLabel(call("Task"))).toBe("Task · Sub-agent");
  expect(toolCallSearchLabel(call("linear__create_issue"))).toBe("linear__create_issue · Linear · Create issue");
  // The "custom-" in front and the "1f93e0b8" behind are left out of the server's label.
  expect(toolCallSearchLabel(call("custom-my-shop-1f93e0b8__find"))).toContain(" · My shop · Find");
  expect(toolCallSearchLabel(call("project-hats__find"))).toContain(" · Hats · Find");
});

// Null means that there is no detail to tell, as for a choice without a selector or a bare hover;
// a bare wait still reads "pause".
test.each([
  [{ kind: "selectOption", selector: "#c", value: ["a", "b"] }, "#c → a, b"],
  [{ kind: "selectOption", selector: "#c", index: 2 }, "#c → #2"],
  [{ kind: "selectOption", value: "a" }, null],
  [{ kind: "type", selector: "#c", value: 'a"b' }, '#c = "a\\"b"'],
  [{ kind: "wait" }, "pause"],
  [{ kind: "wait", selector: "#c", ms: 500 }, "#c (≤500ms)"],
  [{ kind: "wait", for: "url", url: "/cart" }, "url → /cart"],
  [{ kind: "scroll", selector: "#c" }, "#c into view"],
  [{ kind: "scroll", to: "bottom", by: 200 }, "bottom, 200px down"],
  [{ kind: "hover" }, null],
])("a step %o reads %o", (step, detail) => {
  expect(browserStepDetail(step)).toBe(detail);
});

test("a request to the preview tells all that it asks for", () => {
  const { headline, details } = browserPreviewRequest("browserpreview", {
    url: "/cart",
    steps: [{}],
    full_page: true,
    viewport: "mobile",
  })!;
  expect(headline).toBe("Open /cart · 1 browser action · Inspect page outline · Screenshot requested");
  // The first line of the details is left out of the comparison; the others must match in this
  // order.
  expect(details.split("\n").slice(1)).toEqual([
    "Target: active tab",
    "Viewport: mobile",
    "Screenshot: full page (may be skipped on first inspection)",
    "Step results arrive when the command finishes.",
  ]);
});
