import type { TodoScope } from "#ipc/todos.ts";
import type { LocalTodos } from "../storage/todos.ts";
import type { Admission } from "./admission.ts";

/** A todo for the project that the scope names. */
export type ScopedTodo = TodoScope & { text: string; attachments?: unknown };

/** The operations on the projects' todo lists. */
export class TodosFacade {
  readonly #admission: Admission;
  readonly #todos: LocalTodos;

  constructor(admission: Admission, todos: LocalTodos) {
    this.#admission = admission;
    this.#todos = todos;
  }

  /**
   * Returns the resolved project id beside the list, so the caller learns which project its scope
   * led to.
   */
  listTodos(scope: TodoScope) {
    return this.#admission.admit(() => {
      const projectId = this.#todos.projectFor(scope);
      return { projectId, todos: this.#todos.list(projectId) };
    });
  }

  addTodo({ projectId, threadId, text, attachments }: ScopedTodo) {
    return this.#admission.admit(() =>
      this.#todos.add({
        projectId: this.#todos.projectFor({ projectId, threadId }),
        threadId: threadId ?? null,
        text,
        attachments,
      }),
    );
  }

  setTodoDone(id: string, done: boolean) {
    return this.#admission.admit(() => this.#todos.setDone(id, done));
  }

  removeTodo(id: string) {
    return this.#admission.admit(() => ({ removed: this.#todos.remove(id) }));
  }

  todoAttachment(todoId: string, attachmentId: string) {
    return this.#admission.admit(() => this.#todos.attachment(todoId, attachmentId));
  }
}
