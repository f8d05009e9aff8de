import type { ThreadToolName } from "../thread-tools.ts";
import { artifactTools } from "./artifacts.ts";
import { coordinationTools } from "./coordination.ts";
import { deliveryTools } from "./delivery.ts";
import { environmentTools } from "./environment.ts";
import { forumTools } from "./forum.ts";
import { githubTools } from "./github.ts";
import { goalTools } from "./goals.ts";
import { guidanceTools } from "./guidance.ts";
import { historyTools } from "./history.ts";
import { sandboxTools } from "./sandbox.ts";
import { skillTools } from "./skills.ts";
import { contextualAskTools, threadTools } from "./thread.ts";
import type { ThreadTool } from "./tool.ts";
import { videoTools } from "./video.ts";
import { wakeupTools } from "./wakeups.ts";
import { wikiTools } from "./wiki.ts";

/** Every tool that a run can have on its thread. Which of them it gets depends on its role and on what is served. */
export const THREAD_TOOLS: Record<ThreadToolName, ThreadTool> = {
  ...coordinationTools,
  ...threadTools,
  ...historyTools,
  ...guidanceTools,
  ...goalTools,
  ...wakeupTools,
  ...wikiTools,
  ...artifactTools,
  ...videoTools,
  ...contextualAskTools,
  ...sandboxTools,
  ...environmentTools,
  ...deliveryTools,
  ...skillTools,
  ...forumTools,
  ...githubTools,
};
