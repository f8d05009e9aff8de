import { z } from "zod";

const storedPageSchema = z.object({
  envId: z.string().min(1),
  envBaseUrl: z.url(),
  currentPath: z.string().default("/"),
  allowedOrigins: z.array(z.string()).default([]),
});
/** What a thread's preview showed last, for a window that loads again. */
export type StoredPage = z.infer<typeof storedPageSchema>;

const keyOf = (threadId: string) => `tarn-local:preview:${threadId}`;

export function readStoredPage(threadId: string): StoredPage | null {
  try {
    return storedPageSchema.parse(JSON.parse(sessionStorage.getItem(keyOf(threadId)) ?? "null"));
  } catch {
    return null; // Nothing, or what another version wrote: the preview begins anew.
  }
}

export const writeStoredPage = (threadId: string, page: StoredPage): void =>
  sessionStorage.setItem(keyOf(threadId), JSON.stringify(page));
