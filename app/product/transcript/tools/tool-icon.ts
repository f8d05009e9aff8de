/*
 * Chooses the icon of a tool call: by its name for built-in tools, and for a Fallback call with an
 * original name by server label first, product label next and the wrench last.
 */
import {
  PhFilePlus,
  PhFiles,
  PhFileText,
  PhGlobeSimple,
  PhMagnifyingGlass,
  PhPencilSimple,
  PhStop,
  PhTerminalWindow,
  PhTreeStructure,
  PhWrench,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { ToolCall, ToolName } from "#shared/events/tools.ts";
import { labelToolCall, toolLabelOf } from "./tool-labels.ts";

/**
 * The Record type makes the compiler ask for an entry here whenever ToolName grows.
 */
const ICONS: Record<ToolName, Component> = {
  Bash: PhTerminalWindow,
  BashOutput: PhTerminalWindow,
  BashKill: PhStop,
  Edit: PhPencilSimple,
  MultiEdit: PhPencilSimple,
  ApplyPatch: PhPencilSimple,
  Write: PhFilePlus,
  Read: PhFileText,
  Glob: PhFiles,
  Grep: PhMagnifyingGlass,
  WebFetch: PhGlobeSimple,
  WebSearch: PhGlobeSimple,
  Task: PhTreeStructure,
  Fallback: PhWrench,
};

export function toolIcon({ name, originalName, args }: Pick<ToolCall, "name" | "originalName" | "args">): Component {
  if (name !== "Fallback" || !originalName) return ICONS[name];
  return (
    labelToolCall({ rawName: originalName, callArgs: args })?.icon ?? toolLabelOf(originalName)?.icon ?? ICONS[name]
  );
}
