import { z } from "zod";
import { artifacts as requests } from "#ipc/artifacts.ts";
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
  listArtifacts: storeEntry(requests["artifacts.list"].request, ({ webArtifacts }) => webArtifacts.list()),
  serveArtifact: storeEntry(
    request,
    async ({ runMedia, artifactPages }, asked) => (await artifactPages.serve(asked)) ?? serveMedia(runMedia, asked),
  ),
  artifactPreview: storeEntry(requests["workspace.artifactPreview"].request, ({ artifactPreviews }, target) =>
    artifactPreviews.open(target),
  ),
  listThreadAttachments: storeEntry(requests["runs.threadAttachments"].request, ({ produced }, page) =>
    produced.ofThread(page),
  ),
  listProducedAttachments: storeEntry(requests["runs.producedAttachments"].request, ({ produced }, { runIds }) =>
    produced.forRuns(runIds),
  ),
} satisfies OperationEntries;
