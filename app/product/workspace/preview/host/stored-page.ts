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

/** A page names its own address, and all that the window stores has to share a few megabytes. */
const PATH_MAX = 16_000;

export function writeStoredPage(threadId: string, page: StoredPage): void {
  const currentPath = page.currentPath.length > PATH_MAX ? "/" : page.currentPath;
  sessionStorage.setItem(keyOf(threadId), JSON.stringify({ ...page, currentPath }));
}
