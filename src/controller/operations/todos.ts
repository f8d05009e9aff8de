import { todos as requests } from "#ipc/todos.ts";
import type { OperationEntries } from "./entry.ts";
import { storeEntry } from "./entry.ts";

/**
 * `addTodo` keeps null where the request names no thread.
 */
export const todoOperations = {
  listTodos: storeEntry(requests["todos.list"].request, ({ todos }, scope) => {
    const projectId = todos.projectFor(scope);
    return { projectId, todos: todos.list(projectId) };
  }),
  addTodo: storeEntry(requests["todos.add"].request, ({ todos }, { projectId, threadId, text, attachments }) =>
    todos.add({
      projectId: todos.projectFor({ projectId, threadId }),
      threadId: threadId ?? null,
      text,
      attachments,
    }),
  ),
  setTodoDone: storeEntry(requests["todos.setDone"].request, ({ todos }, { id, done }) => todos.setDone(id, done)),
  removeTodo: storeEntry(requests["todos.remove"].request, ({ todos }, { id }) => ({ removed: todos.remove(id) })),
  todoAttachment: storeEntry(requests["todos.attachment"].request, ({ todos }, { todoId, attachmentId }) =>
    todos.attachment(todoId, attachmentId),
  ),
} satisfies OperationEntries;
