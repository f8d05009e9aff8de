/*
 * Runs the capability table, the composer's modes and slash commands, and the choice of an app. A
 * scripted bridge answers operations from a table of functions and records the requests, so the
 * tests can compare what the services send as well as what they return. The classifier cases also
 * wait for their sources to settle, because the modes change once the answer is in.
 */
import { expect, test, vi } from "vitest";
import { computed } from "vue";
import type { ClassifierStatus } from "#ipc/classifier.ts";
import { classifierStatus } from "#test/provider-records.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createProviderSources } from "../providers/provider-sources.ts";
import { createCapabilityTable } from "./capability-table.ts";
import { chooseApp } from "./choose-app.ts";
import { createComposerModes } from "./composer-modes.ts";

const id = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const app = { kind: "app" } as const;
const options = {
  navigation: {
    location: computed(() => ({ destination: null, anchor: null, focus: {}, key: "/" })),
    navigate: async () => true,
    resolveAppPath: (path: string) => path,
  },
  resolveSelection: async () => null,
};

test("only what is in the table is supported", () => {
  const bridge = scriptedBridge({ "aiCredentials.list": () => [] });
  const table = createCapabilityTable(bridge, options);
  expect(table.use("composer.advancedRunSettings", app)).toEqual({ supported: false });
  // Every plain object inherits toString, so a simple lookup would find it; the registry accepts
  // only the table's own keys.
  expect(table.use("toString", app)).toEqual({ supported: false });
  // The advanced run settings are a key of this table too, but without sources their entry is
  // undefined and isn't counted.
  expect(table.supported()).toHaveLength(35);
  const full = createCapabilityTable(bridge, { ...options, sources: createProviderSources(bridge) });
  // The comparison keeps order: the settings stand last in the table, so they come at the end.
  expect(full.supported()).toEqual([...table.supported(), "composer.advancedRunSettings"]);
  expect(full.use("threads.star", app)).toMatchObject({ supported: true, availability: { value: { state: "ready" } } });
});

test("services leave out what was not given", async () => {
  const bridge = scriptedBridge({
    "threads.rename": ({ title }) => ({ title: title || "New thread" }),
    "goals.get": () => ({ goal: null }),
    "todos.list": () => ({ projectId: id, todos: [] }),
  });
  const { use } = createCapabilityTable(bridge, options);
  const [rename, goal, todos] = [use("thread.rename", app), use("thread.goal", app), use("project.todos", app)];
  // Called without a title, rename sends an empty one and answers the title that the bridge
  // returned.
  expect(rename.supported && (await rename.service.rename(id))).toBe("New thread");
  if (goal.supported) await goal.service.get(id);
  if (todos.supported) await todos.service.list({ threadId: id, projectId: undefined });
  // Strict equality also rejects keys that hold undefined, so this proves that the missing
  // projectId is left out of the request.
  expect(bridge.calls.map(({ request }) => request)).toStrictEqual([
    { threadId: id, title: "" },
    { threadId: id },
    { threadId: id },
  ]);
});

test("a file's preview has an address that any path survives", () => {
  const { use } = createCapabilityTable(scriptedBridge(), options);
  const files = use("workspace.files", { kind: "thread", threadId: id });
  // The slash, the space and the ampersand are encoded; a bare ampersand would end the filePath
  // parameter early.
  expect(files.supported && files.service.previewUrl(id, "docs/a plan&b.pdf", "1")).toBe(
    `/api/workspace/file-preview?threadId=${id}&filePath=docs%2Fa+plan%26b.pdf&version=1`,
  );
});

test.each<[string, () => ClassifierStatus, object]>([
  ["ready", () => classifierStatus(), { state: "ready" }],
  [
    "without a model",
    () => classifierStatus({ selection: null }),
    { message: "Choose a classifier model in setup to use Auto.", reason: "setup-required" },
  ],
  [
    "not ready itself",
    () => classifierStatus({ availability: { state: "loading", message: "Starting." } }),
    { state: "loading", message: "Starting." },
  ],
  ["not readable", () => fail("failed", "Stopped."), { message: "Stopped.", recovery: { label: "Check again" } }],
])("the Auto mode follows a classifier that is %s", async (_name, answer, availability) => {
  const sources = createProviderSources(scriptedBridge({ "classifier.status": answer }));
  const { modes } = createComposerModes({ bridge: scriptedBridge(), sources }).options;
  const checking = { state: "loading", message: "Checking the classifier…" };
  // The classifier was asked for while the modes were created, but no answer is in yet, so Auto
  // waits while the other three are ready at once.
  expect(modes.value.map((mode) => [mode.label, mode.availability])).toEqual([
    ["Auto", checking],
    ...["Ask", "Plan", "Implement"].map((label) => [label, { state: "ready" }]),
  ]);
  // Success and failure both leave these two states, so one wait serves every row.
  await vi.waitUntil(() => !["idle", "loading"].includes(sources.classifier.value.state));
  expect(modes.value[0]?.availability).toMatchObject(availability);
});

test("skills in use and saved prompts are commands", async () => {
  const skill = {
    ref: "first-party:lint",
    origin: "first-party",
    slug: "lint",
    name: "Lint",
    description: "Tidies up.",
    enabled: true,
    enabledByDefault: true,
    fileCount: 1,
    byteSize: 1,
    sourcePath: null,
    updatedAt: null,
  } as const;
  const prompt = { id, prompt: "Write it\nin full.", createdAt: "", updatedAt: "" };
  const bridge = scriptedBridge({
    "skills.list": () => [skill, { ...skill, slug: "off", enabled: false }],
    "savedPrompts.list": () => [
      { ...prompt, name: " Release notes! " },
      { ...prompt, name: "Отчёт за неделю" },
      { ...prompt, name: "…" },
    ],
    "projects.commands": () => [
      { name: "Lint", description: "Hidden by the skill.", path: ".claude/commands/Lint.md", repository: "shop" },
      { name: "git:tidy up", description: "", path: ".claude/commands/git/tidy up.md", repository: "shop" },
    ],
  });
  const { slashCommands } = createComposerModes({ bridge }).options;
  const own = [
    { slug: "lint", source: "skill", skillSlug: "lint" },
    { slug: "release-notes", source: "saved-prompt", description: "Write it", prompt: prompt.prompt },
    { slug: "отчёт-за-неделю", source: "saved-prompt" },
  ];
  // Three remain of five: the disabled skill is filtered out, and the name "…" turns into a dash
  // that is then trimmed to nothing.
  expect(await slashCommands()).toMatchObject(own);
  const path = ".claude/commands/git/tidy up.md";
  // With a thread, the project's files join in. "Lint" becomes lint, which the skill already
  // holds, so only the second file is added; its empty description gives way to its path.
  expect(await slashCommands({ threadId: id })).toMatchObject([
    ...own,
    { slug: "git:tidy-up", source: "repo", description: path, path, repoFullName: "shop" },
  ]);
  // The list without a scope asked for no project commands.
  expect(bridge.requests("projects.commands")).toEqual([{ threadId: id }]);
});

test("saved prompts are commands where no skills can be listed", async () => {
  const bridge = scriptedBridge({
    "savedPrompts.list": () => [{ id, name: "Release notes", prompt: "Write it.", createdAt: "", updatedAt: "" }],
  });
  // The script has no answer for skills.list. One failed list is tolerated; the call rejects only
  // when skills and prompts both fail.
  const { slashCommands } = createComposerModes({ bridge }).options;
  expect(await slashCommands()).toMatchObject([{ slug: "release-notes" }]);
});

test("the app to show is the named one, else the primary, else a running one, else the first", () => {
  const stopped = { name: "api", status: "stopped" } as const;
  const up = { name: "web", status: "up", url: "http://127.0.0.1:4000" } as const;
  const primary = { name: "docs", status: "stopped", primary: true } as const;
  expect(chooseApp([stopped, up, primary], "api")).toBe(stopped);
  // No app is called gone, so the primary one wins, even though it is stopped and another is up.
  expect(chooseApp([stopped, up, primary], "gone")).toBe(primary);
  expect(chooseApp([stopped, up])).toBe(up);
  expect(chooseApp([stopped])).toBe(stopped);
  expect(chooseApp([])).toBeUndefined();
});
