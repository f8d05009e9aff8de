/*
 * Passes an agent's requests for narration, music and songs on to the video tools, in the name of
 * the calling run. Each route first makes sure that the run is still running, then checks the body
 * where it has one. The three that make sound also hand over requesterGone.
 */
import { videoMusicBody, videoNarrateBody, videoSongBody } from "#lib/mcp/tools/video.ts";
import type { LocalVideoTools } from "../video/video-tools.ts";
import type { Caller } from "./host/callers.ts";
import { assertRunning } from "./host/callers.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

/** Lets agents make videos, with a voice and music that the person pays for. */
export function videoRoutes(video: LocalVideoTools): Route[] {
  // Arguments are evaluated from left to right, so a run that has ended is refused here before its
  // body is parsed and before the video tools are called.
  const runAtWork = (caller: Caller) => {
    assertRunning(caller);
    return caller.run;
  };
  return [
    toolRoute("POST /api/thread-mcp/video-kit", (caller) => video.kit(runAtWork(caller))),
    toolRoute("POST /api/thread-mcp/video-narrate", (caller, body, { requesterGone }) =>
      video.narrate(runAtWork(caller), parseBody(videoNarrateBody, body), requesterGone),
    ),
    toolRoute("POST /api/thread-mcp/video-music", (caller, body, { requesterGone }) =>
      video.music(runAtWork(caller), parseBody(videoMusicBody, body), requesterGone),
    ),
    toolRoute("POST /api/thread-mcp/video-song", (caller, body, { requesterGone }) =>
      video.song(runAtWork(caller), parseBody(videoSongBody, body), requesterGone),
    ),
  ];
}
