/** Declines a change to a todo list with the sentence that the person reads. */
export class TodoRefused extends Error {
  override readonly name = "TodoRefused";
}
