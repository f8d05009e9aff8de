import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import type { Log } from "../log.ts";
import type { NormalizedAttachment } from "./attachment-input.ts";
import { AttachmentRefused, normalizeRunAttachment, RunAttachmentsInputSchema } from "./attachment-input.ts";
import { preprocessImageForModel } from "./model-image.ts";
import { TodoRefused } from "./todo-refused.ts";

const MAX_MEDIA_TYPE = 255;

export type TodoFile = Pick<NormalizedAttachment, "filename" | "mediaType" | "content">;

/** Checks the files of a todo as those of a prompt, which they may become, and gives them as they are to be stored. */
export async function preparedTodoFiles(raw: unknown, log: Log): Promise<TodoFile[]> {
  const inputs = RunAttachmentsInputSchema.safeParse(raw);
  if (!inputs.success) throw new TodoRefused(`A todo can keep at most ${MAX_RUN_ATTACHMENTS} attachments.`);
  const files: TodoFile[] = [];
  try {
    for (const upload of inputs.data.map(normalizeRunAttachment)) {
      const { filename, mediaType, content } = upload;
      if (mediaType.length > MAX_MEDIA_TYPE) throw new AttachmentRefused(`${filename} has an invalid media type.`);
      const prepared = await preprocessImageForModel(content, mediaType, log);
      // A picture may grow by it, and then past what a window takes back.
      files.push(prepared.content.length > MAX_RUN_ATTACHMENT_BYTES ? upload : { filename, ...prepared });
    }
  } catch (error) {
    throw new TodoRefused((error as Error).message || "An attachment was refused.", { cause: error });
  }
  return files;
}
