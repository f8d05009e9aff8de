/*
 * Keeps the queued changes of one thread in a ref and mirrors them into a database. `add` and
 * `remove` change the list first and the database after it, so the view does not wait, and a
 * failed write shows a message without undoing the list. `read` puts what was stored earlier in
 * front of what has been added meanwhile. The list decides what may be written: a change that has
 * left it is not stored again.
 */
import { type Ref, shallowRef } from "vue";
import { z } from "zod";
import { toast } from "#kit/toast.ts";
import { elementContextSchema, pageRectSchema, previewElementSchema } from "#shared/preview-element.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import { createPromptDatabase, type PromptDatabase } from "../../../shell/services/prompt-storage/prompt-database.ts";
import type { QueuedChange } from "./queued-changes.ts";

/**
 * Stored values are checked when read, and an entry that does not fit is skipped without a
 * message. A File passes as a Blob, since it is a subclass.
 */
const storedChangeSchema = z.object({
  threadId: z.string(),
  id: z.string(),
  prompt: z.string(),
  label: z.string(),
  capturedAt: z.number(),
  selection: z.object({
    primary: elementContextSchema,
    others: z.array(elementContextSchema),
    region: z.object({ rect: pageRectSchema, elements: z.array(previewElementSchema) }).nullable(),
  }),
  issues: z.object({ console: z.array(z.string()), network: z.array(z.string()) }),
  screenshot: z.instanceof(Blob).nullable(),
});

type Storage = Pick<PromptDatabase, "write" | "remove" | "entries">;
/**
 * Queues share this database unless they are given another, which is why each entry carries its
 * `threadId`.
 */
const storage: Storage = createPromptDatabase({ name: "tarn-local-preview-changes", store: "changes" });

/** What the person wants changed in a thread's app. It is kept until it is sent, also when the window closes. */
export class ChangeQueue {
  readonly #threadId: string;
  readonly #storage: Storage;
  /**
   * A shallow ref reacts to a new array and not to changes inside it, so the methods replace the
   * list.
   */
  readonly #changes = shallowRef<readonly QueuedChange[]>([]);
  #isRead = false;

  constructor(threadId: string, place = storage) {
    this.#threadId = threadId;
    this.#storage = place;
  }

  get changes(): Readonly<Ref<readonly QueuedChange[]>> {
    return this.#changes;
  }

  /** Brings back what was queued before the window was loaded. */
  async read(): Promise<void> {
    if (this.#isRead) return;
    // Set before the first await, so a second call during the read cannot bring the entries in
    // twice.
    this.#isRead = true;
    try {
      const entries = await this.#storage.entries();
      const stored = entries.flatMap(([, value]) => {
        const { data } = storedChangeSchema.safeParse(value);
        // Entries of other threads and unreadable ones become empty arrays, which `flatMap` drops.
        return data?.threadId === this.#threadId ? [data] : [];
      });
      // Taken after the await, because `add` may have run meanwhile. For an id on both sides the
      // one in memory wins, whose picture may still be on its way.
      const known = new Set(this.#changes.value.map(({ id }) => id));
      const earlier = stored
        .filter(({ id }) => !known.has(id))
        .sort((a, b) => a.capturedAt - b.capturedAt)
        .map(({ threadId: _, screenshot, ...change }) => ({
          ...change,
          screenshot: Promise.resolve(fileOf(screenshot)),
        }));
      this.#changes.value = [...earlier, ...this.#changes.value];
    } catch (error) {
      toast.error("Queued changes could not be read", { description: failureMessage(error, "Load the window again.") });
    }
  }

  async add(...added: readonly QueuedChange[]): Promise<void> {
    this.#changes.value = [...this.#changes.value, ...added];
    try {
      // The picture may take a while, and the words should not wait for it.
      await Promise.all(added.map((change) => this.#store(change, null)));
      // Writes again under the same id, now with the picture. If a picture fails, the words from
      // the first write stay stored.
      await Promise.all(added.map(async (change) => this.#store(change, await change.screenshot)));
    } catch (error) {
      const description = failureMessage(error, "Send them before you close the window.");
      toast.error("Queued changes could not be saved", { id: "queued-change-unsaved", description });
    }
  }

  async remove(ids: readonly string[]): Promise<void> {
    // The list has to shrink before the database does: `#store` looks there, so a picture that
    // arrives later does not write the change back.
    this.#changes.value = this.#changes.value.filter(({ id }) => !ids.includes(id));
    try {
      await Promise.all(ids.map((id) => this.#storage.remove(id)));
    } catch (error) {
      const description = failureMessage(error, "They may come back when the window is loaded again.");
      toast.error("Queued changes could not be removed", { id: "queued-change-unsaved", description });
    }
  }

  async #store({ screenshot: _, ...change }: QueuedChange, screenshot: File | null): Promise<void> {
    const isKept = this.#changes.value.some(({ id }) => id === change.id);
    if (isKept) await this.#storage.write(change.id, { ...change, threadId: this.#threadId, screenshot });
  }
}

/**
 * Null stays null, and a plain Blob gets a file name while keeping its type.
 */
const fileOf = (picture: Blob | null) =>
  picture && (picture instanceof File ? picture : new File([picture], "preview.jpg", { type: picture.type }));
