import { z } from "zod";

const header = z.string().max(200);

/** A request to the application's own origin, as main hands it on. */
export const artifactHttpRequest = z.strictObject({
  origin: header.min(1),
  /** As it stands in the URL, with its percent escapes. */
  path: z.string().min(1).max(4_096),
  search: z.string().max(4_096),
  range: header.optional(),
  method: z.enum(["GET", "POST"]).optional(),
  body: z.string().max(1_100_000).optional(),
  /** Where a write comes from, by the platform's word. */
  requestOrigin: header.nullable().optional(),
  reviewToken: header.nullable().optional(),
  viewerName: header.optional(),
});
export type ArtifactHttpRequest = z.infer<typeof artifactHttpRequest>;
