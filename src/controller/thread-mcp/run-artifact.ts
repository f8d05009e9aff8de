/*
 * Serves the upload of a screenshot, video or poster by a run. The caller is identified from two
 * headers and has to be running, then the other headers are checked, and only then is the body
 * read and stored. Refusals are HttpErrors built by one helper, so their bodies share one shape.
 */
import { z } from "zod";
import { isRunMediaFilename, RUN_MEDIA_KINDS, runMediaType } from "#ipc/run-media.ts";
import type { Log } from "#lib/log.ts";
import type { MediaMeta, RunMedia } from "../storage/media/run-media.ts";
import { assertRunning } from "./host/callers.ts";
import { HttpError } from "./host/http-error.ts";
import type { ThreadMcpRequest } from "./host/request.ts";
import type { Route } from "./host/routes.ts";

/** Takes the pictures and recordings of browser tools. Who sends them is known before anything of them is read. */
export function runArtifactRoute(media: RunMedia, log: Log): Route {
  return {
    key: "POST /api/internal/run-artifact",
    async answer(request, callers) {
      const credentials = { queryId: request.header("x-tarn-run"), token: request.header("x-tarn-token") };
      const caller = callers.identify(credentials);
      assertRunning(caller, "Only an active run may store browser media.");
      const file = describedFile(request);
      const bytes = await request.upload();
      if (bytes.length === 0) throw refusal("empty body");
      try {
        const { threadId, run } = caller;
        const { url } = await media.storeRunMedia({ threadId, runId: run.id, ...file, bytes: () => bytes });
        return { ok: true, url };
      } catch (error) {
        // The cause goes to the log alone; the sender learns no more than "store failed".
        log(`Could not store a picture or recording of run ${caller.run.id}.`, error);
        throw refusal("store failed", 500);
      }
    },
  };
}

function describedFile(request: ThreadMcpRequest) {
  const kind = RUN_MEDIA_KINDS.find((known) => known === request.header("x-tarn-kind"));
  if (!kind) throw refusal("x-tarn-kind must be screenshot, video or poster");
  const filename = request.header("x-tarn-filename") ?? "";
  // The type is looked up only for a name that passed the check. A bad name and a name without a
  // known type both end in the refusal below.
  const type = isRunMediaFilename(filename) && runMediaType(filename);
  if (!type) throw refusal("x-tarn-filename must be a plain media file name");
  // Parameters are cut off: "Video/MP4; codecs=x" is compared as "video/mp4". A missing header
  // becomes an empty string.
  const [given = ""] = request.header("content-type")?.split(";") ?? [];
  if (given.trim().toLowerCase() !== type) throw refusal(`content-type must be ${type} for ${filename}`);
  const overwrite = request.header("x-tarn-overwrite") === "1";
  const meta = request.header("x-tarn-meta");
  return { kind, filename, overwrite, ...(meta !== undefined && { meta: metaOf(meta) }) };
}

/** Only describes the file, so that what can't be read is left out. */
function metaOf(text: string): MediaMeta {
  try {
    // JSON that is no object, such as 3, becomes {} through the schema's own catch; text that is
    // no JSON throws and gets the same result below.
    return z.record(z.string(), z.unknown()).catch({}).parse(JSON.parse(text));
  } catch {
    return {};
  }
}

const refusal = (error: string, status = 400) => new HttpError(status, error, { ok: false, error });
