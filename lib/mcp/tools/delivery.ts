/*
 * Declares the tools that take a thread's work out of the workspace: commit, push and pull
 * request. They build on each other in that order, though opening a pull request also pushes. All
 * three are marked as changing what lies "outside" and as calls that wait.
 */
import { z } from "zod";
import { NOT_TOLD } from "#lib/agent-engines/engine/input-schema.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * Optional, and shared by all three tools, so the same selection of repositories can be passed
 * from commit to pull request.
 */
const repos = z.array(z.string().trim().min(1).max(255)).max(100).optional();

/**
 * `subject` must hold something after trimming, while entries of `paths` are taken exactly, since
 * a file name may begin or end with a space.
 */
export const commitBody = z.object({
  subject: z.string().trim().min(1).max(200),
  body: z.string().max(10_000).optional(),
  repos: repos.describe('Only these repositories, by their folders in the project; "." is the project\'s own.'),
  paths: z.array(z.string().min(1).max(1_024)).max(500).optional().meta(NOT_TOLD),
});
export const pushBody = z.object({ repos });
export const openPrBody = z.object({
  title: z.string().trim().max(200).optional(),
  body: z.string().max(60_000).optional(),
  draft: z.boolean().optional(),
  repos,
  stack: z.array(z.unknown()).optional().meta(NOT_TOLD),
});

export const deliveryTools = {
  thread_commit: {
    description:
      "Commits every change of your workspace on the thread's branch. When a commit hook stops it, the answer holds what the hook said: mend that and commit again.",
    input: commitBody,
    route: "POST /api/thread-mcp/commit",
    changes: "outside",
    waits: true,
  },
  thread_push_branch: {
    description: "Pushes the thread's branch. Commit first.",
    input: pushBody,
    route: "POST /api/thread-mcp/push-branch",
    changes: "outside",
    waits: true,
  },
  thread_open_pr: {
    description: "Pushes the thread's branch and opens a pull request for it, or finds the one that is open.",
    input: openPrBody,
    route: "POST /api/thread-mcp/open-pr",
    changes: "outside",
    waits: true,
  },
} satisfies Record<string, ThreadTool>;
