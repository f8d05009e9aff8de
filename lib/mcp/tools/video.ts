/*
 * Defines the guide to making videos and three tools that spend the person's money on speech,
 * music and songs. Those three are marked as purchases and pass their answer through `succeeded`,
 * so a refusal reaches the caller as an error and not as a result. The schemas bound the length of
 * texts and the durations.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import { succeeded } from "./succeeded.ts";
import type { ThreadTool } from "./tool.ts";

const name = z.string().max(80).nullish();

export const videoNarrateBody = z.object({ script: z.string().min(1).max(20_000), name });
export const videoMusicBody = z.object({
  description: z.string().min(3).max(600),
  seconds: z.number().min(3).max(600),
  name,
});
/**
 * A section without words passes, with "" filled in. The bounds on seconds hold for each section,
 * so 20 sections of 120 seconds, 2,400 in all, still pass.
 */
export const videoSongBody = z.object({
  style: z.string().min(3).max(600),
  sections: z
    .array(
      z.object({
        words: z.string().max(4_000).default(""),
        seconds: z.number().min(3).max(120),
      }),
    )
    .min(1)
    .max(20),
  name,
  own_voices: z.boolean().nullish().meta(NOT_TOLD),
});

export const videoTools = {
  video_kit: {
    description:
      "Gives the guide to making a video, the addresses of this thread's running apps, and its screenshots and recordings as files. Call it first for every request for a video.",
    input: z.object({}),
    route: "POST /api/thread-mcp/video-kit",
    changes: "nothing",
  },
  video_narrate: {
    description:
      "Speaks the script of a video, scene by scene, and stores the recordings with their times in your workspace. It costs the person money.",
    input: videoNarrateBody,
    route: "POST /api/thread-mcp/video-narrate",
    changes: "purchase",
    waits: true,
    // `succeeded` gets the promise itself, so a request that fails rejects the call just as a
    // refusal does.
    call: (args, ask) => succeeded(ask(args)),
  },
  video_music: {
    description: "Composes background music for a video. It costs the person money.",
    input: videoMusicBody,
    route: "POST /api/thread-mcp/video-music",
    changes: "purchase",
    waits: true,
    call: (args, ask) => succeeded(ask(args)),
  },
  video_song: {
    description: "Composes a song with words for a video. It costs the person money.",
    input: videoSongBody,
    route: "POST /api/thread-mcp/video-song",
    changes: "purchase",
    waits: true,
    call: (args, ask) => succeeded(ask(args)),
  },
} satisfies Record<string, ThreadTool>;
