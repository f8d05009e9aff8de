/*
 * Declares two tools that hand the agent written guidance: a guide chosen by topic, and the fixed
 * vocabulary for wireframes. Neither changes anything.
 */
import { z } from "zod";
import type { ThreadTool } from "./tool.ts";

/**
 * The topic is free text, not a fixed list, so a new guide needs no change here and an unknown
 * topic still passes the schema.
 */
export const loadGuidanceBody = z.object({ topic: z.string().trim().min(1) });

export const guidanceTools = {
  load_guidance: {
    description:
      "Gives the guide on a topic. Beside those that your instructions name there are `browser` (before you test in a browser), `desktop` (for programs that open windows in the sandbox) and `environment-setup` (before you write or repair a project's environment). Use a guide again while it is in your context.",
    input: loadGuidanceBody,
    route: "POST /api/thread-mcp/load-guidance",
    changes: "nothing",
    document: "body",
  },
  wireframe_vocabulary: {
    description: "Gives the vocabulary in which wireframes are written, and the form in which a reply shows them.",
    input: z.object({}),
    route: "POST /api/thread-mcp/wireframe-vocabulary",
    changes: "nothing",
    document: "vocabulary",
  },
} satisfies Record<string, ThreadTool>;
