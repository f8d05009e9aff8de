import type { IconName } from "#kit/icons.ts";

type ToolEntry = {
  label: string;
  icon: IconName;
  /** What the tool is for, for those who cannot see it. */
  description: string;
  /** The least width in pixels in which it can be used. */
  minWidth: number;
  /** The letter that opens it from the palette. */
  letter?: string;
  /** Agents work in it while the person looks elsewhere, and see what is laid out. */
  staysLaidOut?: true;
};

/** The tools of a thread, in the order of their commands. */
export const WORKSPACE_TOOLS = {
  conversation: {
    label: "Conversation",
    icon: "i-ph-chat-circle",
    description: "What you and the agents wrote.",
    minWidth: 420,
  },
  changes: {
    label: "Changes",
    icon: "i-ph-git-diff",
    description: "What this thread changed, file by file.",
    minWidth: 360,
    letter: "g",
  },
  files: {
    label: "Files",
    icon: "i-ph-folder-open",
    description: "The files that this thread works on, to read and edit.",
    minWidth: 320,
    letter: "e",
  },
  preview: {
    label: "Preview",
    icon: "i-ph-browser",
    description: "The app that this thread works on, while it runs.",
    minWidth: 360,
    letter: "p",
    staysLaidOut: true,
  },
  terminal: {
    label: "Terminal",
    icon: "i-ph-terminal-window",
    description: "A shell where this thread works.",
    minWidth: 320,
    letter: "t",
  },
  logs: {
    label: "Logs",
    icon: "i-ph-article",
    description: "What the apps and the setup of this thread wrote.",
    minWidth: 320,
    letter: "u",
  },
  environment: {
    label: "Environment",
    icon: "i-ph-stack",
    description: "The apps and services of this thread, to start and stop.",
    minWidth: 300,
    letter: "n",
  },
  database: {
    label: "Database",
    icon: "i-ph-database",
    description: "The databases of this thread, to read and edit.",
    minWidth: 420,
    letter: "b",
  },
  attachments: {
    label: "Attachments",
    icon: "i-ph-paperclip",
    description: "The files that came with prompts, or that agents made.",
    minWidth: 300,
    letter: "m",
  },
} satisfies Record<string, ToolEntry>;

/** The id of a tool. */
export type WorkspaceSurface = keyof typeof WORKSPACE_TOOLS;

export const WORKSPACE_SURFACES = Object.keys(WORKSPACE_TOOLS) as WorkspaceSurface[];

export const workspaceTool = (surface: WorkspaceSurface): ToolEntry => WORKSPACE_TOOLS[surface];

export const isWorkspaceSurface = (value: unknown): value is WorkspaceSurface =>
  typeof value === "string" && Object.hasOwn(WORKSPACE_TOOLS, value);
