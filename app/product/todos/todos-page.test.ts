import { expect, test } from "vitest";
import type { TodoItem } from "#ipc/todos.ts";
import { bridgePage } from "#test/bridged-page.ts";
import { builtPage } from "#test/built-page.ts";
import { describeWith } from "#test/machine.ts";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";

/**
 * Pads the number to the twelve digits of the last group: 2 gives an id that ends in 000000000002.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, "0")}`;

describeWith("Chromium", "the todos", () => {
  const app = builtPage("index.html");

  test("are those of the default project, then of the one that is chosen, with their files", async () => {
    // Only "shop" is the default project, though "blog" comes first in the list, so taking the
    // first one would fail.
    const project = (number: number, name: string) =>
      ({
        id: id(number),
        name,
        slug: name,
        path: `/${name}`,
        kind: "folder",
        remoteHost: null,
        isDefault: name === "shop",
      }) as const;
    const todos: TodoItem[] = [];
    const bridge = scriptedBridge({
      "app.controller.status": () => ({ state: "connected", generation: 1, attempt: 0, canRetry: false }),
      "runQueue.status": () => ({ active: [], waiting: [] }),
      "threads.list": () => [],
      "projects.list": () => fail("failed", "The controller restarts."),
      "todos.list": ({ projectId }) => ({
        projectId: projectId!,
        todos: todos.filter((todo) => todo.projectId === projectId),
      }),
      "todos.add": ({ projectId, text, attachments = [] }) => {
        const files = attachments.map(({ url: _, ...file }, index) => ({ id: id(90 + index), ...file }));
        const createdAt = new Date().toISOString();
        const todo = {
          id: id(10),
          projectId: projectId!,
          text: text || "a.txt",
          doneAt: null,
          createdAt,
          attachments: files,
        };
        todos.push(todo);
        return todo;
      },
    });
    const attached = {
      filename: "a.txt",
      mediaType: "text/plain",
      byteSize: 4,
      url: "data:text/plain;base64,aGF0cw==",
    };
    bridge.answers["todos.attachment"] = () => attached;
    bridge.answers["todos.remove"] = () => ({ removed: todos.splice(0).length > 0 });
    const page = await app.open({ prepare: (page) => bridgePage(page, bridge) });
    await page.evaluate("location.hash = '/todos'");
    await page.getByText("The controller restarts.").first().waitFor();
    bridge.answers["projects.list"] = () => [project(1, "blog"), project(2, "shop")];
    await page.evaluate("location.hash = '/skills'");
    await page.getByRole("heading", { name: "Skills" }).waitFor();
    await page.evaluate("location.hash = '/todos'");

    await page.getByText("Notes kept with /todo for shop.").waitFor();
    const file = { name: "a.txt", mimeType: "text/plain", buffer: Buffer.from("hats") };
    await page.getByLabel("Files for a todo").setInputFiles(file);
    await page.getByRole("listitem").getByRole("button", { name: "a.txt" }).waitFor();
    const added = { projectId: id(2), attachments: [attached] };
    expect(bridge.requests("todos.add")).toEqual([{ ...added, text: "" }]);

    await page.getByRole("button", { name: "Remove todo" }).click();
    await page.getByText("Nothing is kept for this project yet.").waitFor();
    await page.getByRole("button", { name: "Undo" }).click();
    await page.getByRole("listitem").getByRole("button", { name: "a.txt" }).waitFor();
    expect(bridge.requests("todos.add").at(-1)).toEqual({ ...added, text: "a.txt" });
    await page.getByRole("combobox", { name: "Project" }).click();
    await page.getByRole("option", { name: "blog" }).click();
    await page.getByText("Nothing is kept for this project yet.").waitFor();
  });
});
