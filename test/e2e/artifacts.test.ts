/*
 * Lets a scripted model publish a page of 20 files from a container, revise it three times and
 * read it back, once per engine. The model server takes the next step from a shared list for each
 * request, and the steps find slugs and revisions in the text the agent has sent so far. At the
 * end the test looks at the page from three sides: the last request to the model, the list of
 * artifacts, and the bytes served for the preview.
 */
import { expect, onTestFinished, test } from "vitest";
import type { ArtifactPreview, LocalArtifactLibraryItem } from "#ipc/artifacts.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import type { ModelRequest, ModelStep } from "#test/model-server.ts";

const ENGINES = {
  Codex: { engineId: "codex:gpt-5.5", shell: "workspace_shell" },
  "Claude Code": { engineId: "claude-code:sonnet", shell: "Bash" },
};
const PICTURE = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
/**
 * Makes 20 files: hat.png, part1.html to part18.html, and index.html. The test compares fileCount
 * with that number.
 */
const WRITE = [
  "mkdir -p .artifacts/plan && cd .artifacts/plan",
  `echo ${PICTURE} | base64 -d >hat.png`,
  "for i in $(seq 18); do echo part $i >part$i.html; done",
  "echo version 1 >index.html",
].join("; ");

/** What a tool told the model last under that name, or the first time. */
function told({ body }: ModelRequest, name: string, position = -1): string {
  // The request is turned into JSON, where quotes inside a tool's answer carry backslashes, so the
  // gap between name and value may hold backslashes, quotes, colons and spaces. The name isn't
  // anchored: revision is also found at the end of base_revision.
  const found = JSON.stringify(body).matchAll(new RegExp(`${name}[\\\\": ]+([0-9a-f]{8}-[0-9a-f-]{27})`, "g"));
  return Array.from(found, ([, value]) => value!).at(position) ?? "";
}

describeWith(["Codex and Claude Code", "a Docker engine"], "a page of 20 files", () => {
  test.each(Object.entries(ENGINES))("is published and revised by %s", async (_, { engineId, shell }) => {
    // Bases itself on the revision named last and sends index.html alone; preserve_files is there
    // for the other 19, which are still counted at the end.
    const revise = (version: number) => (request: ModelRequest) => ({
      tools: [
        {
          tool: "publish_web_artifact",
          input: {
            slug: told(request, "slug"),
            base_revision: told(request, "revision"),
            preserve_files: true,
            files: [{ path: "index.html", content: `version ${version}` }],
          },
        },
      ],
    });
    const read = (request: ModelRequest, more = {}) => ({
      tool: "get_web_artifact",
      input: { slug: told(request, "slug"), includeFiles: true, ...more },
    });
    // One step per request, in order. Position 0 in the second read picks the first revision, so
    // that the model gets version 1 back after three revisions.
    const steps: ((request: ModelRequest) => ModelStep)[] = [
      () => ({ tools: [{ tool: shell, input: { command: WRITE } }] }),
      () => ({
        tools: [{ tool: "publish_web_artifact", input: { title: "Plan", dir: "/workspace/.artifacts/plan" } }],
      }),
      revise(2),
      revise(3),
      revise(4),
      (request) => ({ tools: [read(request)] }),
      (request) => ({ tools: [read(request, { revision: told(request, "revision", 0), path: "index.html" })] }),
      () => ({ text: "Done." }),
    ];
    const { controller, dataDir, projectId, server } = await controllerWithAgents((request) =>
      steps.shift()?.(request),
    );
    onTestFinished(async () => {
      await controller.kill();
      await removeContainersOf(dataDir);
    });
    const conversation = new Conversation(controller);
    const { threadId } = conversation;
    const intent = { prompt: "Show me the plan as a page", engineId, mode: "implementing" };
    const start = { threadId, projectId, place: "sandbox", intent };
    const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
    conversation.follow(firstRun.id);
    await conversation.ended(firstRun.id);
    expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Done."]);
    const { body } = server.prompts.at(-1)!;
    const seen = JSON.stringify(body.input ?? body.messages);
    // The backslash after each text is the start of an escape in the JSON, such as the newline
    // that echo adds. So the text must end there: version 1 followed by another digit would not
    // count.
    expect(["version 4", "part 18", "version 1"].filter((text) => !seen.includes(`${text}\\`))).toEqual([]);
    // As a picture, and not among the words.
    expect(seen).toMatch(new RegExp(`(?:base64,|"data":")${PICTURE.replace("+", "\\+")}"`));

    const [artifact] = await controller.request<LocalArtifactLibraryItem[]>("listArtifacts", {});
    expect(artifact).toMatchObject({ title: "Plan", fileCount: 20, thread: { id: threadId } });
    const preview = await controller.request<ArtifactPreview>("artifactPreview", { threadId, slug: artifact!.slug });
    const asked = { origin: "tarn-local://app", path: preview.url, search: "", method: "GET", viewerName: "Ada" };
    const { body: page } = await controller.request<{ body: Uint8Array }>("serveArtifact", asked);
    expect(Buffer.from(page).toString()).toBe("version 4");
  });
});
