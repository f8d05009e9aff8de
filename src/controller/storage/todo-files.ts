import type { NormalizedAttachment } from "#lib/attachments/attachment-input.ts";
import { normalizeRunAttachment, RunAttachmentsInputSchema } from "#lib/attachments/attachment-input.ts";
import { preprocessImageForModel } from "#lib/attachments/model-image.ts";
import type { Log } from "#lib/log.ts";
import { MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import { TodoRefused } from "./todo-refused.ts";

export type TodoFile = Pick<NormalizedAttachment, "filename" | "mediaType" | "content">;

/** Checks the files of a todo as those of a prompt, which they may become, and gives them as they are to be stored. */
export async function preparedTodoFiles(raw: unknown, log: Log): Promise<TodoFile[]> {
  const inputs = RunAttachmentsInputSchema.safeParse(raw);
  if (!inputs.success) throw new TodoRefused(`A todo can keep at most ${MAX_RUN_ATTACHMENTS} attachments.`);
  const files: TodoFile[] = [];
  try {
    for (const { content, filename, mediaType } of inputs.data.map(normalizeRunAttachment))
      files.push({ filename, ...(await preprocessImageForModel(content, mediaType, log)) });
  } catch (error) {
    throw new TodoRefused((error as Error).message || "An attachment was refused.", { cause: error });
  }
  return files;
}
