/*
 * Builds the catalogue of pages from which the menus are made, in named groups. Most entries are
 * written out here; those for settings come from `settingsPage`, which joins the shared settings
 * catalogue with what this window says of the same section. The menus flatten the groups in the
 * order of their properties and also pick single entries by name, so both the order and the keys
 * matter to them. An entry alone puts nothing on the screen: its path must also have a fixed
 * destination in this window. All of it is computed once, when the module loads.
 */
import {
  PhAt,
  PhBell,
  PhBookmarkSimple,
  PhBookOpenText,
  PhChatsCircle,
  PhChatsTeardrop,
  PhCheckSquare,
  PhCompass,
  PhCreditCard,
  PhCube,
  PhFlask,
  PhGear,
  PhGithubLogo,
  PhGlobe,
  PhHandPalm,
  PhKanban,
  PhLightbulb,
  PhNotePencil,
  PhPlugsConnected,
  PhPulse,
  PhRobot,
  PhRocketLaunch,
  PhShapes,
  PhSquaresFour,
  PhToolbox,
  PhUsersThree,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import TarnIcon from "#kit/tarn-icon.vue";
import { localSettingsSections, settingsCatalog } from "./settings-sections.ts";

/** A page of the product as both editions know it, by its path in the cloud app. */
export type AppSection = {
  /**
   * The text shown in a menu. It need not be unique and identifies nothing: the item's id and
   * destination are both derived from `path`, so a label can change without moving a link.
   */
  label: string;
  icon: Component;
  /**
   * Begins with `/app/` and has no query, hash or trailing slash, since the menus look it up as an
   * exact key among the fixed destinations. `/app/wiki` is found there and becomes an item with
   * the id `wiki`; `/app/dashboard` is not, so that page is listed here but appears in no menu.
   * Two entries with the same path would give two items with the same id.
   */
  path: string;
  /** Words by which a search finds the page. */
  keywords: string;
  /**
   * Left out altogether when there is none. `settingsPage` spreads the key in only for a text that
   * is not empty, so the object never carries `description` as undefined or as an empty text.
   */
  description?: string;
  /** In the cloud app only administrators of the organisation see it. */
  adminOnly?: true;
};

/** A section of the settings as a page of its own, called as this window calls it. */
function settingsPage(id: string): AppSection {
  // The id must be in the catalogue, even when this window has a section of that name. For an
  // unknown id `section` is undefined and one of the next reads throws. As `appSections` calls
  // this function while it is built, that happens when the module loads, not when a menu opens.
  const section = settingsCatalog.find((one) => one.id === id)!;
  // Label, icon and description come together from one source: a local section without a
  // description does not borrow the catalogue's. Path, keywords and `adminOnly` are still the
  // catalogue's below. So `mcp`, which this window has, bears the local label, while `slack`,
  // which it lacks, falls back to the catalogue for everything. Without a path of its own a
  // section gets `/app/settings/` and its id, the form in which the fixed destinations hold the
  // local sections.
  const { label, icon, description } = localSettingsSections.find((one) => one.id === id) ?? section;
  return {
    label,
    icon,
    path: section.path ?? `/app/settings/${id}`,
    keywords: section.keywords,
    ...(description && { description }),
    ...(section.adminOnly && { adminOnly: true }),
  };
}

/** The pages of both editions of the product, in the order in which the palette lists them. */
export const appSections = {
  home: {
    tarn: {
      label: "Tarn",
      icon: TarnIcon,
      path: "/app/tarn",
      keywords: "home partner conversation organization projects coordinator",
    },
    dashboard: { label: "Dashboard", icon: PhKanban, path: "/app/dashboard", keywords: "home board lanes" },
    needsYou: {
      label: "Needs you",
      icon: PhHandPalm,
      path: "/app/needs-you",
      keywords: "inbox questions approvals answers waiting on you blocked plans replies snooze",
    },
    newThread: { label: "New thread", icon: PhNotePencil, path: "/app/thread/ask", keywords: "ask create start" },
    notifications: {
      label: "Notifications",
      icon: PhBell,
      path: "/app/notifications",
      keywords: "inbox pings alerts needs you unread",
    },
  },
  work: {
    threads: {
      label: "Threads",
      icon: PhChatsCircle,
      path: "/app/thread",
      keywords: "work history conversations runs",
    },
    artifacts: {
      label: "Artifacts",
      icon: PhShapes,
      path: "/app/artifacts",
      keywords: "pages prototypes team creations outputs",
    },
  },
  project: {
    projects: settingsPage("projects"),
    knowledge: {
      label: "Knowledge",
      icon: PhBookOpenText,
      path: "/app/wiki",
      keywords: "wiki project knowledge organization docs runbooks bug analyses faq memory decisions",
    },
    ideate: {
      label: "Ideate",
      icon: PhLightbulb,
      path: "/app/ideate",
      keywords: "ideas ideation scratch play explore wireframes research new project brainstorm",
    },
    todos: {
      label: "Todos",
      icon: PhCheckSquare,
      path: "/app/todos",
      keywords: "todo list notes reminders tasks backlog attachments",
    },
    forum: {
      label: "Forum",
      icon: PhChatsTeardrop,
      path: "/app/forum",
      keywords: "discussions questions findings proposals decisions posts topics",
    },
    lead: {
      label: "Project lead",
      icon: PhCompass,
      path: "/app/lead",
      keywords: "tarn settings autonomous agent cycles items run now status direction budget",
    },
    activity: {
      label: "Activity",
      icon: PhPulse,
      path: "/app/activity",
      keywords: "outbox actions log what the lead did send publish open pr spend new project autonomy",
    },
    bots: {
      label: "Bots",
      icon: PhRobot,
      path: "/app/bots",
      keywords: "agents autonomous assistants custom personas wake up watch schedule events instructions",
    },
    automations: {
      label: "Saved prompts",
      icon: PhBookmarkSimple,
      path: "/app/automations",
      keywords: "automations triggers schedules cron reuse",
    },
    skills: { label: "Skills", icon: PhToolbox, path: "/app/skills", keywords: "library create thread tools" },
  },
  organisation: {
    integrations: {
      label: "Integrations",
      icon: PhPlugsConnected,
      path: "/app/integrations",
      keywords: "github slack jira linear notion aws cloudwatch logs mcp connect",
      description: "Manage GitHub, Slack, Jira, Notion, MCP, and other connections.",
    },
    teams: {
      label: "Teams",
      icon: PhUsersThree,
      path: "/app/teams",
      keywords: "team members invites roles builder seats",
      description: "View teammates, roles, and implementation access.",
    },
    settings: {
      label: "Settings",
      icon: PhGear,
      path: "/app/settings",
      keywords: "preferences billing usage cost subscription plan credits",
    },
  },
  more: {
    templates: {
      label: "Templates",
      icon: PhSquaresFour,
      path: "/app/templates",
      keywords: "starters create project",
    },
    billing: {
      label: "Billing",
      icon: PhCreditCard,
      path: "/app/billing",
      keywords: "usage cost subscription plan credits spending",
      description: "Review plans, credits, usage, and spending controls.",
      adminOnly: true,
    },
    mentions: {
      label: "Mentions",
      icon: PhAt,
      path: "/app/mentions",
      keywords: "at mentioned replies inbox forum comments",
    },
    deploy: {
      label: "Set up a deployment",
      icon: PhRocketLaunch,
      path: "/app/deploy",
      keywords: "deploy hosting release ship production",
      adminOnly: true,
    },
  },
  developer: {
    evals: { label: "Evals", icon: PhFlask, path: "/app/evals", keywords: "run eval across models benchmark" },
    sandboxes: {
      label: "Sandboxes",
      icon: PhCube,
      path: "/app/sandboxes",
      keywords: "environments preview forks",
    },
    deployments: {
      label: "Deployments",
      icon: PhGlobe,
      path: "/app/deployments",
      keywords: "hosting releases sites production",
    },
    github: { label: "GitHub", icon: PhGithubLogo, path: "/app/github", keywords: "pull requests repos" },
  },
  developerSettings: [settingsPage("runtime"), settingsPage("model-pools")],
  settings: [
    "voice",
    "claude",
    "codex",
    "commit-identity",
    "account",
    "ai",
    "subscriptions",
    "review-dimensions",
    "delivery",
    "thread-defaults",
    "installations",
    "mcp",
    "slack",
    "prompt-review",
    "aws",
  ].map(settingsPage),
} satisfies Record<string, Record<string, AppSection> | AppSection[]>;
