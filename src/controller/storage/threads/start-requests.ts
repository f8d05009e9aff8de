import { z } from "zod";
import { threads } from "#ipc/threads.ts";
import { uuidSchema } from "#shared/ids.ts";

/** A thread with its first run, as the window sends it or another service words it; files and run settings go beside. */
export const threadStartRequest = threads["threads.start"].request
  .omit({ attachments: true, runSettings: true })
  .extend({ title: z.string().min(1).max(200).optional() })
  .refine(
    ({ place, baseBranch, folderSource }) => place !== "directory" || (!baseBranch && !folderSource),
    "A thread that works in the folder itself starts from the folder as it is.",
  )
  .refine(
    ({ place, startDir }) => place === "directory" || !startDir,
    "Only a thread that works in the folder itself starts in one of its sub-folders.",
  );
export type ThreadStartRequest = z.infer<typeof threadStartRequest>;

/** A thread without a run, made from a template. */
export const starterRequest = z.strictObject({
  threadId: uuidSchema,
  projectId: uuidSchema,
  title: z.string().trim().min(1).max(200),
  kind: z.literal("template"),
});
export type StarterRequest = z.infer<typeof starterRequest>;
