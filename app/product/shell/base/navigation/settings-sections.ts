/*
 * Holds one catalog of settings sections for two editions of the product and derives from it the
 * list that this window shows. Cloud-only entries drop out, the rest are sorted by their local
 * order, and each one's local overrides are laid over the shared label, icon and description. That
 * derivation runs once, when the module loads, and the check for a known section id reads its
 * result, so the list and the check cannot disagree. A new local section therefore needs only a
 * catalog entry.
 */
import {
  PhBellRinging,
  PhChalkboardTeacher,
  PhChartBar,
  PhCirclesThree,
  PhClockCounterClockwise,
  PhCloud,
  PhDatabase,
  PhFlagCheckered,
  PhFolders,
  PhGear,
  PhGitCommit,
  PhGithubLogo,
  PhHardDrives,
  PhIdentificationCard,
  PhMagnifyingGlass,
  PhMicrophone,
  PhPalette,
  PhPlugsConnected,
  PhSlackLogo,
  PhSparkle,
  PhUserGear,
} from "@phosphor-icons/vue";
import type { Component } from "vue";

/**
 * The part of a section that an edition may word or draw differently. The catalog entry gives a
 * complete one, and `local` may replace any of its fields one by one. Where neither gives a
 * description, the derived section has no `description` key at all, rather than an empty one.
 */
type Look = { label: string; icon: Component; description?: string };

/**
 * `availability` decides whether `local` exists: an entry marked "cloud" has none, while "local"
 * and "both" must bring one with at least an `order`. Testing `availability` therefore narrows the
 * type, which is how the derived list can read `local.order` without a further check. The list
 * treats "local" and "both" alike.
 */
export type SettingsSection = Look & {
  /**
   * Matched exactly, and typed as a plain string, so the compiler does not notice a rename. Two
   * ids are also written out elsewhere: "ai" as the default section below, and "projects" in the
   * navigation, which marks that section's menu entry apart from all other settings. Ids should be
   * unique, since nothing here merges two entries that share one.
   */
  id: string;
  /** Words by which a search finds the section. */
  keywords: string;
  /** Its page in the cloud app, where that is not the one that follows from the id. */
  path?: string;
  /** In the cloud app only administrators of the organisation see it. */
  adminOnly?: true;
} & (
    | { availability: "cloud" }
    | {
        /**
         * Both values put the section into this window's list; "both" says that the cloud app has
         * it too.
         */
        availability: "local" | "both";
        /** What differs in this window, and the section's place in its list. */
        local: Partial<Look> & { order: number };
      }
  );

/** The settings of both editions of the product, the cloud app and this one. */
export const settingsCatalog: readonly SettingsSection[] = [
  {
    id: "voice",
    label: "My voice",
    icon: PhMicrophone,
    keywords: "voice train clone audio narration demo marketing video elevenlabs",
    description: "Train a personal AI voice for your demo and marketing videos.",
    availability: "cloud",
  },
  {
    id: "claude",
    label: "Claude connection",
    icon: PhSparkle,
    keywords: "claude subscription hosted sign in account",
    description: "Sign in to your own hosted Claude account from the browser.",
    availability: "cloud",
  },
  {
    id: "codex",
    label: "Codex connection",
    icon: PhSparkle,
    keywords: "codex chatgpt openai subscription personal sign in account",
    description: "Use your own ChatGPT subscription for OpenAI runs.",
    availability: "cloud",
  },
  {
    id: "commit-identity",
    label: "Commit identity",
    icon: PhGitCommit,
    keywords: "author name email git",
    description: "Name and email used for commits created by Tarn.",
    path: "/app/settings?category=personal&detail=commit-identity",
    availability: "cloud",
  },
  {
    id: "account",
    label: "Account & notifications",
    icon: PhUserGear,
    keywords: "account settings profile name display name notifications push appearance sign-in",
    description: "Your name, sign-in methods, linked accounts, and notification preferences.",
    availability: "both",
    local: {
      label: "Notification settings",
      icon: PhBellRinging,
      description: "Notifications on this Mac when a run finishes, fails, or needs you.",
      order: 4,
    },
  },
  {
    id: "ai",
    label: "AI credentials",
    icon: PhSparkle,
    keywords: "ai settings api keys providers models",
    description: "Bring your own API keys for supported AI providers.",
    adminOnly: true,
    availability: "both",
    local: {
      label: "AI",
      description: "The AI Tarn uses on this Mac, the quick helper model, and the sandbox.",
      order: 0,
    },
  },
  {
    id: "subscriptions",
    label: "AI subscriptions",
    icon: PhIdentificationCard,
    keywords: "claude codex chatgpt subscription seats personal members assign managed",
    description: "Control personal subscriptions and assign company Claude and Codex seats.",
    adminOnly: true,
    availability: "cloud",
  },
  {
    id: "review-dimensions",
    label: "Code review",
    icon: PhMagnifyingGlass,
    keywords: "reviewers dimensions correctness security deep",
    description: "Choose which reviewer dimensions run on changes.",
    adminOnly: true,
    availability: "cloud",
  },
  {
    id: "delivery",
    label: "Delivery outcomes",
    icon: PhFlagCheckered,
    keywords: "verification intent report outcome evidence checks",
    description: "Choose what turns record and what Tarn re-checks against the branch.",
    adminOnly: true,
    availability: "cloud",
  },
  {
    id: "thread-defaults",
    label: "Thread defaults",
    icon: PhGear,
    keywords: "mode review commit pr behavior",
    description: "Choose the starting mode, review, commit, and PR behavior for new threads.",
    adminOnly: true,
    availability: "both",
    local: { description: "What conversations show, and what new threads start with.", order: 3 },
  },
  {
    id: "installations",
    label: "GitHub installations",
    icon: PhGithubLogo,
    keywords: "installations github app repos pull requests ci reviews automations",
    availability: "both",
    local: {
      label: "GitHub",
      description: "Your GitHub CLI login, and following up on the pull requests threads open.",
      order: 6,
    },
  },
  {
    id: "mcp",
    label: "MCP",
    icon: PhPlugsConnected,
    keywords: "mcp settings servers connectors tools integrations",
    availability: "both",
    local: {
      description: "Servers that give agent runs more tools. Local servers run on this Mac.",
      order: 5,
    },
  },
  {
    id: "slack",
    label: "Slack",
    icon: PhSlackLogo,
    keywords: "slack settings workspace channels",
    availability: "cloud",
  },
  {
    id: "prompt-review",
    label: "Prompt review",
    icon: PhChalkboardTeacher,
    keywords: "coaching prompts feedback email",
    description: "Get an emailed coaching review of your recent prompts.",
    availability: "cloud",
  },
  {
    id: "aws",
    label: "AWS",
    icon: PhCloud,
    keywords: "amazon integration cloudwatch logs infrastructure",
    availability: "cloud",
  },
  {
    id: "runtime",
    label: "Runtime",
    icon: PhHardDrives,
    keywords: "runtime settings nodes machines byoc aws multipass",
    description: "Manage the machines your organization provides for running agents.",
    adminOnly: true,
    availability: "cloud",
  },
  {
    id: "model-pools",
    label: "Model pools",
    icon: PhCirclesThree,
    keywords: "models routing fallback",
    description: "Choose the models this organization uses for runs.",
    adminOnly: true,
    availability: "cloud",
  },
  {
    id: "projects",
    label: "Projects",
    icon: PhFolders,
    keywords: "repos repositories",
    availability: "both",
    local: { description: "The folders you opened. Each thread works in one of them.", order: 1 },
  },
  {
    id: "appearance",
    label: "Appearance",
    icon: PhPalette,
    keywords: "",
    availability: "local",
    local: { description: "Light or dark, and the colors diffs use.", order: 2 },
  },
  {
    id: "usage",
    label: "Usage & budgets",
    icon: PhChartBar,
    keywords: "spend cost tokens limits",
    availability: "local",
    local: { description: "What your runs used, and how much API keys may spend.", order: 7 },
  },
  {
    id: "storage",
    label: "Storage",
    icon: PhDatabase,
    keywords: "disk space reclaim",
    availability: "local",
    local: { description: "What Tarnwick takes on this Mac’s disk, and how you get it back.", order: 8 },
  },
  {
    id: "backups",
    label: "Backups",
    icon: PhClockCounterClockwise,
    keywords: "export restore data",
    availability: "local",
    local: { description: "Copy the data on this Mac to a backup folder, or bring it back.", order: 9 },
  },
];

/**
 * A section after its overrides are applied. `order`, `availability`, `path` and `adminOnly` are
 * left behind, so the position in the array is all that remains of the order. The keywords cannot
 * be overridden: "account" is called "Notification settings" here but still carries the catalog's
 * words, such as "profile" and "sign-in". "mcp" overrides only its description, so it keeps the
 * shared label and icon.
 */
export type LocalSettingsSection = Look & { id: string; keywords: string };

/** The sections of this window's settings page, in its order. */
export const localSettingsSections: readonly LocalSettingsSection[] = settingsCatalog
  .flatMap((section) => (section.availability === "cloud" ? [] : [section]))
  .sort((one, other) => one.local.order - other.local.order)
  .map(({ id, label, icon, keywords, description, local: { order: _, ...look } }) => ({
    id,
    label,
    icon,
    keywords,
    ...(description && { description }),
    ...look,
  }));

/**
 * Must stay the id of a section that this window has, which the string type does not enforce. "ai"
 * has order 0 and so is also the first in the list; changing the orders would move it there
 * without changing this default.
 */
export const DEFAULT_SETTINGS_SECTION = "ai";

/**
 * Tells whether this window has a page for a settings section; the navigation's `supports` relies
 * on it for settings destinations. "appearance" gives true. "voice" gives false although the
 * catalog lists it, because its availability is "cloud", and an unknown id gives false as well.
 */
export function isLocalSettingsSection(id: string): boolean {
  // Searches the derived list and not the catalog, which would also accept the cloud-only ids. The
  // comparison is case-sensitive, so "AI" does not find "ai".
  return localSettingsSections.some((section) => section.id === id);
}
