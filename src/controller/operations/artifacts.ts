import { z } from "zod";
import { serveMedia } from "../storage/media/serve-media.ts";
import type { OperationEntries } from "./entry.ts";
import { storeEntry } from "./entry.ts";

const request = z.strictObject({
  origin: z.string(),
  path: z.string().max(4_096),
  search: z.string().max(4_096),
  range: z.string().max(200).optional(),
  method: z.literal("GET"),
  viewerName: z.string(),
});

export const artifactOperations = {
  serveArtifact: storeEntry(request, ({ runMedia }, asked) => serveMedia(runMedia, asked)),
} satisfies OperationEntries;
