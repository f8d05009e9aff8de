import { type Component, defineAsyncComponent } from "vue";
import type { WorkspaceSurface } from "./tools.ts";

/**
 * What each tool shows. A tool without a view is absent from the window. A view gets `threadId` and `active`, which says
 * whether the person has it in view: hidden ones stay mounted and keep still. `useThreadWorkspace()` gives the rest.
 */
export const TOOL_VIEWS: { readonly [Surface in WorkspaceSurface]?: Component } = {
  changes: defineAsyncComponent(() => import("./changes/changes-tool.vue")),
  files: defineAsyncComponent(() => import("./files/files-tool.vue")),
  terminal: defineAsyncComponent(() => import("./terminal/terminal-tool.vue")),
};
