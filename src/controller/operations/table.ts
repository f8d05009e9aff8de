import { artifactOperations } from "./artifacts.ts";
import { commentOperations } from "./comments.ts";
import { credentialOperations } from "./credentials.ts";
import type { OperationEntries } from "./entry.ts";
import { forumOperations } from "./forum.ts";
import { installationOperations } from "./installation.ts";
import { mcpOperations } from "./mcp.ts";
import { notificationOperations } from "./notifications.ts";
import { projectOperations } from "./projects.ts";
import { runSideOperations } from "./run-side.ts";
import { runOperations } from "./runs.ts";
import { savedPromptOperations } from "./saved-prompts.ts";
import { secretOperations } from "./secrets.ts";
import { skillOperations } from "./skills.ts";
import { spendOperations } from "./spend.ts";
import { tarnOperations } from "./tarn.ts";
import { threadOperations } from "./threads.ts";
import { todoOperations } from "./todos.ts";
import { wikiOperations } from "./wiki.ts";
import { workspaceOperations } from "./workspace.ts";

/** What the controller answers. Each theme keeps its entries in a file of its own. */
export const operations: OperationEntries = {
  ...projectOperations,
  ...installationOperations,
  ...spendOperations,
  ...threadOperations,
  ...runOperations,
  ...workspaceOperations,
  ...savedPromptOperations,
  ...skillOperations,
  ...todoOperations,
  ...commentOperations,
  ...forumOperations,
  ...wikiOperations,
  ...tarnOperations,
  ...notificationOperations,
  ...credentialOperations,
  ...secretOperations,
  ...mcpOperations,
  ...artifactOperations,
  ...runSideOperations,
};
