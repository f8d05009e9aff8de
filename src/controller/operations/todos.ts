import { todos } from "#ipc/todos.ts";
import type { OperationEntries } from "./entry.ts";
import { entry } from "./entry.ts";

export const todoOperations = {
  listTodos: entry(todos["todos.list"].request, (controller, scope) => controller.listTodos(scope)),
  addTodo: entry(todos["todos.add"].request, (controller, todo) => controller.addTodo(todo)),
  setTodoDone: entry(todos["todos.setDone"].request, (controller, { id, done }) => controller.setTodoDone(id, done)),
  removeTodo: entry(todos["todos.remove"].request, (controller, { id }) => controller.removeTodo(id)),
  todoAttachment: entry(todos["todos.attachment"].request, (controller, { todoId, attachmentId }) =>
    controller.todoAttachment(todoId, attachmentId),
  ),
} satisfies OperationEntries;
