/*
 * Checks that a run goes on when something outside removes, stops or pauses its container.
 * `runThrough` starts a thread in a sandbox and answers each request of the model with the next
 * scripted step, whose `before` can first act on the container. The tool of that step then meets a
 * container that is gone or halted. The tests compare how the run ended and what its tools gave,
 * in order.
 */
import { expect, onTestFinished, test } from "vitest";
import { LABEL_INSTALLATION } from "#sandbox/adapters/docker/names.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { docker, removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelStep } from "#test/model-server.ts";

/**
 * The engines offer the same tools under different names, and the scripted model has to call them
 * by the name that its engine knows.
 */
const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write", shell: "Bash" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write", shell: "Bash" },
};

/** Something outside the application does this to the run's container before the model's next step. */
type Step = ModelStep & { before?: (container: string) => void };

/** Has a run work through the steps in a container, and gives how it ended with the results of its tools. */
async function runThrough(engineId: string, steps: Step[]) {
  // Filled in once the application has started. `container` reads it only when a step has a
  // `before`, and by then the thread has been started.
  let dataDir = "";
  // Looks the container up at each call, because one that takes the place of another has a new id.
  // `-a` lists stopped ones too, and `--no-trunc` keeps the mounts whole, so that the line with
  // this test's data folder can be found among other containers with the same label. The id is
  // what stands before the first space.
  const container = () => {
    const format = `{{.ID}} {{.Mounts}}`;
    const listed = docker("ps", "-a", "--no-trunc", "--filter", `label=${LABEL_INSTALLATION}`, "--format", format);
    return listed
      .split("\n")
      .find((line) => line.includes(dataDir))!
      .split(" ")[0]!;
  };
  const application = await controllerWithAgents(() => {
    // Splits `before` off, so that the model server gets a plain step. Each request uses up one
    // step, and a request beyond the last throws here.
    const { before, ...step } = steps.shift()!;
    // Runs to its end before the step is handed out, so the tool call can't get ahead of it.
    before?.(container());
    return step;
  });
  const { controller, projectId } = application;
  dataDir = application.dataDir;
  onTestFinished(async () => {
    await controller.kill();
    await removeContainersOf(dataDir);
  });
  const conversation = new Conversation(controller);
  const intent = { prompt: "Add hats", engineId, mode: "implementing" };
  const start = { threadId: conversation.threadId, projectId, place: "sandbox", intent };
  const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
  conversation.follow(firstRun.id);
  await conversation.ended(firstRun.id);
  const results = conversation
    .events(firstRun.id)
    .flatMap((event) => (event.kind === "tool.result" ? [JSON.stringify(event.data)] : []));
  return { end: await conversation.endOf(firstRun.id), results };
}

describeWith(["Codex and Claude Code", "a Docker engine"], "a run whose container somebody ends", () => {
  test.each(Object.entries(ENGINES))("goes on with %s in a new one, with its work", async (_, engine) => {
    const { engineId, write, shell } = engine;
    const { end, results } = await runThrough(engineId, [
      { tools: [{ tool: write, input: { path: "hats.txt", content: "wool\n" } }] },
      {
        // The file was written in the container that goes away here, so "wool" can come back only
        // if the work outlives it.
        before: (container) => void docker("rm", "-f", container),
        tools: [{ tool: shell, input: { command: "cat hats.txt" } }],
      },
      { text: "Done." },
    ]);
    expect(end).toEqual(["done", null, "Done."]);
    expect(results.at(-1)).toContain("wool");
  });

  test("goes on after each kind of end, and hears of the command that it cut off", async () => {
    const { engineId, shell } = ENGINES.Ollama;
    // The command itself does not contain 42, so a result with 42 proves that a shell worked it
    // out.
    const look = { tools: [{ tool: shell, input: { command: "echo $((40 + 2))" } }] };
    // Each text is split into arguments: "stop -t 0" becomes `docker("stop", "-t", "0",
    // container)`, which stops without a time of grace.
    const ends = ["stop -t 0", "kill", "pause"].map((end) => ({
      ...look,
      before: (container: string) => void docker(...end.split(" "), container),
    }));
    // The file tells from outside that the command has begun, and the long sleep leaves time to
    // end the container in its middle.
    const endless = { tools: [{ tool: shell, input: { command: "touch begun; sleep 300" } }] };
    // Only sets a timer and returns, because the command that it waits for starts after the step
    // has been handed out. It looks every 200 ms for the file and then removes the container once,
    // while the command still sleeps.
    const cutOff = (container: string) => {
      const begun = () => docker("exec", container, "ls", "/workspace").includes("begun");
      const timer = setInterval(() => {
        if (!begun()) return;
        clearInterval(timer);
        docker("rm", "-f", container);
      }, 200);
    };
    const { end, results } = await runThrough(engineId, [
      look,
      ...ends,
      { ...endless, before: cutOff },
      look,
      { text: "Done." },
    ]);
    expect(end).toEqual(["done", null, "Done."]);
    const works = expect.stringContaining("42");
    const isTold = expect.stringContaining("ended in the middle of this command, and runs again");
    // In order: the first look, the looks after stop, kill and pause, the command that was cut
    // off, and a last look in the container that followed.
    expect(results).toEqual([works, works, works, works, isTold, works]);
  });
});
