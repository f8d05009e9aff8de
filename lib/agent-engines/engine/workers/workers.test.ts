import { readdirSync, readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import { parseWorkerReportTrailer } from "#shared/worker-management/worker-report.ts";
import { agentRuns, transcriptOf } from "#test/agent-runs.ts";
import { resumeAfter } from "#test/engine-runs.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelStep } from "#test/model-server.ts";
import { createRepository } from "#test/repository.ts";
import { waitingPrompts } from "#test/waiting-prompts.ts";

/** Answers the lead from one script, and each sub-agent from the one that its brief names. */
function scripts(lead: ModelStep[], workers: Record<string, ModelStep[]>) {
  return (request: ModelRequest) => {
    const body = JSON.stringify(request.body);
    const isWorker = body.includes("You are a sub-agent");
    const brief = Object.keys(workers).find((name) => body.includes(name));
    return (isWorker ? workers[brief!]! : lead).shift();
  };
}

const model = (engineId: string, label: string) => {
  const [family, name] = engineId.split(":") as ["codex" | "claude-code", string];
  return { engineId, label, descriptor: { kind: "cli" as const, engineId, model: name, cliEngine: family } };
};

const look = { description: "Look", prompt: "Look at ALPHA." };

describeWith("Codex and Claude Code", "sub-agents", () => {
  test("work side by side on models of both agents, and report together", async () => {
    const workstreams = [
      { description: "First", prompt: "Look at ALPHA." },
      { description: "Second", prompt: "Look at BETA.", model: "GPT" },
    ];
    const { start, server } = await agentRuns(
      "claude-code",
      scripts([{ tools: [{ tool: "Task", input: { description: "Look", workstreams } }] }, { text: "I know all." }], {
        ALPHA: [{ text: "I look.", tools: [{ tool: "Glob", input: { pattern: "*" } }] }, { text: "Alpha is red." }],
        BETA: [{ text: "Beta is blue.", usage: { input: 70 } }],
      }),
    );
    const run = await start({ input: { workerModels: [model("codex:gpt-5.5", "GPT")], workerContext: "It rains." } });
    const { events, log, markers } = await run.end();
    const { state, shown } = transcriptOf(events);
    expect(log).toBe("");
    expect(shown).toEqual([
      expect.stringMatching(/^Task: "# First.*Alpha is red.*# Second.*Beta is blue/),
      "I know all.",
    ]);
    const [first, second] = [...state.workers.values()];
    expect(first).toMatchObject({ description: "First", phase: "done", mode: "explore", family: "claude-code" });
    expect(second).toMatchObject({
      description: "Second",
      phase: "done",
      model: "gpt-5.5",
      usage: { inputTokens: 70 },
    });
    const timeline = state.workerTimelines.get(first!.workerId)!;
    expect(timeline).toMatchObject([{ text: "I look." }, { kind: "tool" }, { text: "Alpha is red." }]);
    const calls = markers.filter((marker) => JSON.stringify(marker).includes(`"workerId":"${second!.workerId}"`));
    expect(calls.at(-1)).toMatchObject({ usage: { payload: { role: "subagent", tokens: { inputTokens: 70 } } } });

    const worker = JSON.stringify(server.prompts.find(({ body }) => JSON.stringify(body).includes("ALPHA."))!.body);
    expect(worker).toContain("The person cannot see you");
    expect(worker).toContain("It rains.");
    expect(worker).not.toMatch(/"(Task|Write|AskUser)"/);
  });

  test("let the lead go on when the person says so, and it hears of them before the run ends", async () => {
    const rest = Promise.withResolvers<void>();
    const { start, server } = await agentRuns(
      "codex",
      scripts(
        [{ tools: [{ tool: "task", input: look }] }, { text: "It is being looked at." }, { text: "Alpha it is." }],
        { ALPHA: [{ text: "Alpha is red.", until: rest.promise }] },
      ),
    );
    const run = await start();
    while ((await run.next("worker.state")).phase !== "working");
    await run.signal("background-now:1");
    while ((await run.next("status")).label !== "Moved 1 to the background");
    const { waitingOn } = await run.next("workers.waiting");
    expect(waitingOn).toHaveLength(1);
    rest.resolve();
    const { state, shown } = transcriptOf((await run.end()).events);
    expect(shown).toEqual(['Task: "Alpha is red."', "It is being looked at.", "Alpha it is."]);
    expect(state).toMatchObject({ waitingOnWorkers: [], result: { finalMessage: "Alpha it is." } });
    expect(state.tools.get(waitingOn[0]!)).toMatchObject({
      call: { executionState: "running", model: "gpt-5.5", args: look },
      result: { backgroundJobId: "bg-1" },
    });
    expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("[Background Task bg-1 has ended]");
  });

  test("tell what holds them up only until they go on", async () => {
    const { start } = await agentRuns(
      "claude-code",
      scripts([{ tools: [{ tool: "Task", input: look }] }, { text: "Red, then." }], {
        ALPHA: [
          { error: { status: 429, message: "Too many requests" }, headers: { "retry-after": "0" } },
          { text: "Alpha is red." },
        ],
      }),
    );
    const engineId = `${LOCAL_MODEL_ENGINE_PREFIX}scripted`;
    const run = await start({ input: { subagent: { kind: "api", engineId, model: "scripted" } } });
    const { events } = await run.end();
    const told = events.flatMap(({ kind, data }) => (kind === "worker.state" ? [data.activity] : []));
    expect(told).toEqual([undefined, undefined, expect.stringContaining("Too many requests"), undefined, undefined]);
  });

  test("do what the person tells them", async () => {
    const { controls, receipts, localChannel } = await waitingPrompts();
    const [step, rest] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    const glob = { tools: [{ tool: "Glob", input: { pattern: "*" } }] };
    const { start, server } = await agentRuns(
      "claude-code",
      scripts([{ tools: [{ tool: "Task", input: look }] }, { text: "Stopped, then." }], {
        ALPHA: [
          { ...glob, until: step.promise },
          { text: "Never said.", until: rest.promise },
        ],
      }),
    );
    const run = await start({ input: { localChannel } });
    const { workerId } = await run.next("worker.state");
    const tell = (action: string, message?: string) => {
      const id = crypto.randomUUID();
      controls.push({ id, workerId, action, message, authorId: "me", createdAt: 1 });
      return vi.waitFor(() => expect(receipts).toContainEqual(expect.objectContaining({ id })));
    };
    await tell("message", "Only the north side.");
    await tell("pause");
    step.resolve();
    const phase = async (wanted: string) => {
      while ((await run.next("worker.state")).phase !== wanted);
    };
    await phase("paused");
    await tell("resume");
    await vi.waitFor(() => expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("Only the north side."));
    await tell("cancel");
    const { state, shown } = transcriptOf((await run.end()).events);
    rest.resolve();
    expect(shown).toEqual(["Task: The person stopped this sub-agent.", "Stopped, then."]);
    expect([...state.workerMessages.values()]).toMatchObject([{ author: "human", delivery: "included" }]);
    expect([...state.workerControls.values()].map(({ status }) => status)).toEqual([
      "queued",
      "pause-requested",
      "resumed",
      "cancel-requested",
    ]);
  });

  test("change files in checkouts of their own, which are taken over", async () => {
    const implement = (name: string) => ({
      description: name,
      prompt: `Write ${name}.`,
      scope: { paths: [`${name}.txt`] },
    });
    const written = (name: string) => [
      { tools: [{ tool: "workspace_write", input: { path: `${name}.txt`, content: name } }] },
      { text: `Wrote ${name}.` },
    ];
    const { start, folder, server } = await agentRuns(
      "claude-code",
      scripts(
        [
          {
            tools: [
              {
                tool: "Task",
                input: {
                  description: "Build",
                  mode: "implement",
                  workstreams: [implement("ALPHA"), implement("BETA")],
                },
              },
            ],
          },
          { text: "Built." },
        ],
        { ALPHA: written("ALPHA"), BETA: written("BETA") },
      ),
    );
    await createRepository(folder, { "readme.md": "Here" });
    const { descriptor: implementerSubagent } = model("codex:gpt-5.5", "GPT");
    const { events, log, markers } = await (await start({ input: { implementerSubagent } })).end();
    const { state, shown } = transcriptOf(events);
    expect(log).toBe("");
    expect(shown[0]).toMatch(/Wrote ALPHA.*Applied to the workspace: ALPHA.txt.*Wrote BETA/);
    expect(readdirSync(folder).sort()).toEqual([".git", "ALPHA.txt", "BETA.txt", "readme.md"]);
    const brief = JSON.stringify(
      server.prompts.find(({ body }) => JSON.stringify(body).includes("Write ALPHA."))!.body,
    );
    expect(brief).toContain("Change nothing outside ALPHA.txt.");
    expect(brief).toContain("Write is `workspace_write`");
    const integration = { outcome: "applied", files: ["ALPHA.txt"], fileCount: 1 };
    expect([...state.workers.values()][0]).toMatchObject({ phase: "done", isolation: "worktree", integration });
    const lifecycle = markers.flatMap(({ usage }) => {
      const { kind, payload } = usage as { kind: string; payload: Record<string, string> };
      return kind === "workerLifecycle" && payload["workerId"]!.endsWith("ws-1") ? [payload] : [];
    });
    expect(lifecycle).toMatchObject([{ state: "started", engineId: "codex:gpt-5.5" }, { state: "done" }]);
    const report = parseWorkerReportTrailer(lifecycle[1]!["finalMessage"]!);
    expect(report).toMatchObject({ outcome: "merged", mergedFiles: ["ALPHA.txt"] });
  });

  test("that are stopped in the middle of a change say where that is", async () => {
    const { controls, localChannel } = await waitingPrompts();
    const { start, folder } = await agentRuns(
      "claude-code",
      scripts([{ tools: [{ tool: "Task", input: { ...look, mode: "implement" } }] }, { text: "Stopped, then." }], {
        ALPHA: [
          { tools: [{ tool: "Write", input: { path: "a.txt", content: "Half" } }] },
          { until: new Promise(() => {}) },
        ],
      }),
    );
    await createRepository(folder, { "readme.md": "Here" });
    const { descriptor: implementerSubagent } = model("claude-code:sonnet", "Sonnet");
    const run = await start({ input: { localChannel, implementerSubagent } });
    const { workerId } = await run.next("worker.state");
    await run.next("file.change");
    controls.push({ id: crypto.randomUUID(), workerId, action: "cancel", authorId: "me", createdAt: 1 });
    const { state, shown } = transcriptOf((await run.end()).events);
    const integration = { outcome: "not-applied", files: ["a.txt"], patchPath: expect.any(String) };
    const worker = state.workers.get(workerId)!;
    expect(worker).toMatchObject({ phase: "cancelled", integration });
    const { patchPath } = worker.integration!;
    expect(shown[0]).toBe(`Task: The person stopped this sub-agent. What it had changed is in ${patchPath}.`);
    expect(readFileSync(patchPath!, "utf8")).toContain("+Half");
  });

  test("are lost with a run that pauses, and its lead knows that", async () => {
    const { start, server } = await agentRuns(
      "codex",
      scripts(
        [
          { tools: [{ tool: "task", input: { ...look, background: true } }] },
          { tools: [{ tool: "request_user_input", input: { prompt: "Red or blue?" } }] },
          { text: "Blue." },
        ],
        { ALPHA: [{ until: new Promise(() => {}) }] },
      ),
    );
    const run = await start();
    await run.next("question.ask");
    await run.cancel();
    const { last, events } = await run.end();
    expect([...transcriptOf(events).state.workers.values()]).toMatchObject([{ phase: "cancelled" }]);
    const resumed = await start({ runId: run.runId, generation: 2, input: { resume: resumeAfter(last, "Blue") } });
    await resumed.end();
    expect(JSON.stringify(server.prompts.at(-1)!.body)).toContain("were lost when the application closed");
  });
});
