import { type Component, defineAsyncComponent } from "vue";
import { loadPart } from "#kit/load-part.ts";
import type { WorkspaceSurface } from "./tools.ts";

/**
 * What each tool shows. A tool without a view is absent from the window. A view gets `threadId` and `active`, which says
 * whether the person has it in view: hidden ones stay mounted and keep still. `useThreadWorkspace()` gives the rest.
 */
export const TOOL_VIEWS: { readonly [Surface in WorkspaceSurface]?: Component } = {
  changes: defineAsyncComponent(() => loadPart(() => import("./changes/changes-tool.vue"))),
  files: defineAsyncComponent(() => loadPart(() => import("./files/files-tool.vue"))),
  logs: defineAsyncComponent(() => loadPart(() => import("./logs/logs-tool.vue"))),
  environment: defineAsyncComponent(() => loadPart(() => import("./environment/environment-tool.vue"))),
  preview: defineAsyncComponent(() => loadPart(() => import("./preview/tool/preview-tool.vue"))),
  database: defineAsyncComponent(() => loadPart(() => import("./database/database-tool.vue"))),
  attachments: defineAsyncComponent(() => loadPart(() => import("./attachments/thread-attachments-panel.vue"))),
  terminal: defineAsyncComponent(() => loadPart(() => import("./terminal/terminal-tool.vue"))),
};
