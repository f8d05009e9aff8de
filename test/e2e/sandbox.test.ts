/*
 * Checks that a thread placed in a sandbox works on its own copy of the project. The first test
 * lets two threads of one controller work one after the other and compares what each sees with the
 * person's folder. The second has an agent hand work to a worker and looks for the worker's file
 * in the changes of the run that asked. Both read the outcome from the events that a Conversation
 * collects.
 */
import { readdir } from "node:fs/promises";
import { expect, onTestFinished, test } from "vitest";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", write: "workspace_write", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", write: "Write", shell: "Bash" },
  Ollama: { engineId: "api:custom-openai/scripted", write: "Write", shell: "Bash" },
};

describeWith(["Codex and Claude Code", "a Docker engine"], "a thread with a copy of its own", () => {
  test.each(Object.entries(ENGINES))(
    "lets %s work in a container, where no other thread sees it",
    async (_, { engineId, write, shell }) => {
      // One list serves both threads: the first three steps belong to "Add hats", the last two to
      // "What is there?". The threads must therefore run one after the other, or they would take
      // each other's steps.
      const { controller, dataDir, folder, projectId } = await controllerWithAgents([
        { text: "Hats.", tools: [{ tool: write, input: { path: "hats.txt", content: "wool\n" } }] },
        {
          text: "There are hats now.",
          tools: [{ tool: shell, input: { command: "echo wool >socks.txt; echo $(ls /workspace)" } }],
        },
        { text: "Done." },
        { text: "I look.", tools: [{ tool: shell, input: { command: "echo $(ls /workspace)" } }] },
        { text: "Done." },
      ]);
      // The controller is stopped first, while its containers can still be found by its data
      // folder.
      onTestFinished(async () => {
        await controller.kill();
        await removeContainersOf(dataDir);
      });
      /** What the last command of a new thread's run wrote. */
      const ask = async (prompt: string) => {
        // A new conversation brings a new thread id, and so each question gets a copy of its own.
        const conversation = new Conversation(controller);
        const { threadId } = conversation;
        const intent = { prompt, engineId, mode: "implementing" };
        const start = { threadId, projectId, place: "sandbox", intent };
        const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
        conversation.follow(firstRun.id);
        await conversation.ended(firstRun.id);
        // Both scripts end with "Done.", so a run that stopped early or failed is noticed here,
        // before its output is read.
        expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Done."]);
        // Keeps the results of tools and drops all else that was said. The last one belongs to the
        // `ls`.
        const results = conversation.said.flatMap((item) =>
          item.type === "event" && item.event.kind === "tool.result" ? [JSON.stringify(item.event.data)] : [],
        );
        // The second thread changes no file, so there may be no such event and `changed` is then
        // undefined.
        const changes = conversation.events(firstRun.id).find((event) => event.kind === "file.changes");
        return { output: results.at(-1), changed: changes?.data.files.map(({ path }) => path) };
      };
      const { output, changed } = await ask("Add hats");
      // The unquoted `$(ls …)` puts the names on one line with single spaces. With socks.txt the
      // line goes on, which `toContain` allows.
      expect(output).toContain("hats.txt shoes.txt");
      // Also what a command wrote.
      expect(changed).toEqual(["hats.txt", "socks.txt"]);
      expect((await ask("What is there?")).output).not.toContain("hats.txt");
      // The person's folder still has only what it had, as nothing from either copy was written
      // back.
      expect(await readdir(folder)).toEqual(["shoes.txt"]);
    },
  );

  test("gives a worker that changes files a work tree of its own", async () => {
    const hats = { tool: "Write", input: { path: "hats.txt", content: "wool\n" } };
    // A function instead of a list, because the requests of the worker and of the agent above it
    // need not come in a fixed order.
    const { controller, dataDir, projectId } = await controllerWithAgents(({ body }) => {
      const asked = JSON.stringify(body.messages);
      // "Knit a hat" alone does not mean the worker: once the agent has called Task, its own
      // request holds these words too. Just the worker's lacks "Get us hats". So the agent gets
      // Task and then "Done.", the worker gets Write and then "Knitted."
      const [isWorker, isDone] = [asked.includes("Knit a hat"), asked.includes("tool_result")];
      if (isWorker && !asked.includes("Get us hats")) return isDone ? { text: "Knitted." } : { tools: [hats] };
      const task = { description: "Hats", prompt: "Knit a hat", mode: "implement" };
      return isDone ? { text: "Done." } : { tools: [{ tool: "Task", input: task }] };
    });
    onTestFinished(async () => {
      await controller.kill();
      await removeContainersOf(dataDir);
    });
    const conversation = new Conversation(controller);
    const intent = { prompt: "Get us hats", engineId: ENGINES["Claude Code"].engineId, mode: "implementing" };
    const runSettings = { orchestration: { strategy: "orchestrated" } };
    const start = { threadId: conversation.threadId, projectId, place: "sandbox", runSettings, intent };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
    conversation.follow(firstRun.id);
    await conversation.ended(firstRun.id);
    expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Done."]);
    const events = conversation.events(firstRun.id);
    // These are the events of the agent's run, so the file that the worker wrote must have come
    // over from the worker's tree.
    expect(JSON.stringify(events.findLast(({ kind }) => kind === "file.changes"))).toContain("hats.txt");
    expect(JSON.stringify(events)).toContain('"outcome":"applied"');
  });
});
