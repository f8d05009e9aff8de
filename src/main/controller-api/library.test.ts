import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { threadSubject } from "#shared/notifications/subjects.ts";
import { startController } from "#test/controller.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { createControllerApi } from "./controller-api.ts";

/** Main's operations over a controller process of its own. */
async function startApp() {
  const controller = await startController(join(await temporaryFolder(), "controller"));
  // Registered right after the start, so the process is also ended when a later assertion fails.
  onTestFinished(() => controller.kill());
  return createControllerApi({
    request: (operation, input) => controller.request(operation, input),
    send() {},
    close: async () => {},
  });
}

test("saved prompts, todos and the inbox answer the windows", async () => {
  const api = await startApp();

  const prompt = await api["savedPrompts.create"]({ name: "Review", prompt: "Look at it." });
  const renamed = await api["savedPrompts.update"]({ id: prompt.id, name: "Look" });
  expect(renamed).toMatchObject({ name: "Look", prompt: "Look at it." });
  expect(await api["savedPrompts.list"]({})).toEqual([renamed]);
  await expect(api["savedPrompts.create"]({ name: "Blank", prompt: " " })).rejects.toMatchObject({
    message: "The prompt is empty.",
    acceptance: "rejected",
  });
  expect(await api["savedPrompts.remove"]({ id: prompt.id })).toEqual({ removed: true });

  const { id: projectId } = await api.grantFolder(await temporaryFolder());
  const attachments = [{ filename: "a.txt", mediaType: "text/plain", byteSize: 1, url: "data:text/plain;base64,YQ==" }];
  const todo = await api["todos.add"]({ projectId, text: "", attachments });
  expect(await api["todos.list"]({ projectId })).toEqual({ projectId, todos: [todo] });
  const attachmentId = todo.attachments[0]!.id;
  expect(await api["todos.attachment"]({ todoId: todo.id, attachmentId })).toEqual(attachments[0]);
  expect(await api["todos.setDone"]({ id: todo.id, done: true })).toMatchObject({
    text: "a.txt",
    doneAt: expect.any(String),
  });
  expect(await api["todos.remove"]({ id: todo.id })).toEqual({ removed: true });
  // A project has to be named, even though just one was granted here.
  await expect(api["todos.list"]({})).rejects.toThrow("Project not found on this device.");

  const subject = threadSubject(projectId);
  // Nothing above causes a notification, so the list is empty and both marking calls report zero.
  expect(await api["notifications.list"]({ limit: 200 })).toEqual({ items: [], unreadCount: 0 });
  expect(await api["notifications.unreadCount"]({})).toEqual({ count: 0 });
  expect(await api["notifications.markRead"]({ all: true })).toEqual({ marked: 0 });
  expect(await api["notifications.setViewing"]({ subject, viewing: true })).toEqual({ marked: 0 });
});
