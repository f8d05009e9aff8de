import { type Fields, textOf } from "../loose-json.ts";

/** Knows whether Claude Code goes on by itself after its last word: it starts workflows, and does not wait for them. */
export class ClaudeWorkflows {
  #running = 0;
  /** One has ended, and the model has not heard of it. */
  #hasNews = false;

  take({ type, subtype, tasks, status }: Fields): void {
    if (type !== "system") return;
    if (subtype === "background_tasks_changed") this.#running = Array.isArray(tasks) ? tasks.length : 0;
    // Of one that it stopped itself it knows.
    if (subtype === "task_notification" && textOf(status) !== "stopped") this.#hasNews = true;
    if (subtype === "status" && status === "requesting") this.#hasNews = false;
  }

  get arePending(): boolean {
    return this.#running > 0 || this.#hasNews;
  }
}
