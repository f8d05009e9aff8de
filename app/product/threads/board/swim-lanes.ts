/*
 * Sorts the threads of the board into lanes by the chosen kind. Time has its own path, with fixed
 * lanes by age. For the other kinds a heading is worked out for each thread, threads with the same
 * heading id are gathered, and the lanes are then put in order. The tables here give the labels
 * and icons, and the order of their entries is also the order of the lanes.
 */
import {
  PhBrowser,
  PhClockCountdown,
  PhFolder,
  PhGitMerge,
  PhGitPullRequest,
  PhHourglassLow,
  PhKanban,
  PhMinusCircle,
  PhQuestion,
  PhSlackLogo,
  PhSparkle,
  PhUser,
  PhUserCircle,
  PhWarningCircle,
} from "@phosphor-icons/vue";
import type { Component } from "vue";
import type { Tone } from "#kit/tones.ts";
import type { ThreadSummary } from "../../shell/base/thread-summary.ts";

/** By what the board is cut into lanes, in the order in which that is offered. */
export const SWIM_LANE_KINDS = {
  none: "No swim lanes",
  owner: "User",
  time: "Time",
  project: "Project",
  source: "Source",
  "pr-status": "PR status",
} as const;
export type SwimLaneKind = keyof typeof SWIM_LANE_KINDS;

export type SwimLane = {
  id: string;
  label: string;
  icon: Component;
  accent: Tone;
  threads: ThreadSummary[];
  collapsible?: true;
  startsCollapsed?: true;
};
type Heading = Omit<SwimLane, "threads">;

const DAY = 86_400_000;

/**
 * Must go from the youngest limit to the oldest, because the first that fits is taken: a thread of
 * five days misses 3 and lands under 14. The endless limit at the end makes sure that one is
 * found.
 */
const ages: (Heading & { oldest: number })[] = [
  { id: "recently-done", label: "Recently done", icon: PhSparkle, accent: "success", oldest: 3 },
  { id: "not-so-recently-done", label: "Not so recently done", icon: PhClockCountdown, accent: "neutral", oldest: 14 },
  {
    id: "super-old",
    label: "Super old",
    icon: PhHourglassLow,
    accent: "neutral",
    oldest: Number.POSITIVE_INFINITY,
    collapsible: true,
    startsCollapsed: true,
  },
];

const OTHER_SOURCE = { label: "Other", icon: PhQuestion };
const sources = new Map<string, { label: string; icon: Component }>([
  ["web", { label: "Web", icon: PhBrowser }],
  ["slack", { label: "Slack", icon: PhSlackLogo }],
  ["unknown", OTHER_SOURCE],
]);

const pullRequests = new Map<string, Omit<Heading, "id">>([
  ["needs-update", { label: "Needs update", icon: PhWarningCircle, accent: "attention" }],
  ["open", { label: "Open", icon: PhGitPullRequest, accent: "success" }],
  ["merged", { label: "Merged", icon: PhGitMerge, accent: "review" }],
  ["closed", { label: "Closed", icon: PhGitPullRequest, accent: "danger" }],
  ["no-pr", { label: "No PR", icon: PhMinusCircle, accent: "neutral" }],
]);

/**
 * Only an open pull request can need an update. A merged or closed one keeps its status whatever
 * the flag says, and a thread without a status counts as having none.
 */
const prStanding = ({ prStatus, prNeedsUpdate }: ThreadSummary) =>
  prStatus === "open" && prNeedsUpdate ? "needs-update" : (prStatus ?? "no-pr");

const headings: Record<Exclude<SwimLaneKind, "time">, (thread: ThreadSummary) => Heading> = {
  none: () => ({ id: "all", label: "All threads", icon: PhKanban, accent: "neutral" }),
  owner({ owner }) {
    // The name goes before the email, and a thread without either is shown as the person's own.
    const label = owner?.name ?? owner?.email ?? "You";
    return {
      id: `owner:${label}`,
      label,
      icon: owner?.avatarUrl ? PhUserCircle : PhUser,
      accent: owner ? "research" : "neutral",
    };
  },
  project: ({ projectId, projectName }) => ({
    id: `project:${projectId}`,
    label: projectName,
    icon: PhFolder,
    accent: "research",
  }),
  source({ source = "unknown" }) {
    return { id: `source:${source}`, accent: "neutral", ...(sources.get(source) ?? OTHER_SOURCE) };
  },
  "pr-status"(thread) {
    const standing = prStanding(thread);
    // The lookup relies on the table having an entry for whatever standing can come out, so a new
    // status needs a row there too.
    return { id: `pr:${standing}`, ...pullRequests.get(standing)! };
  },
};

/** The lanes of the board; the threads of each keep their order. */
export function buildSwimLanes(threads: readonly ThreadSummary[], kind: SwimLaneKind, now = Date.now()): SwimLane[] {
  if (kind === "time") return timeLanes(threads, now);
  const lanes = new Map<string, SwimLane>();
  // The single lane is made beforehand so that an empty board still has it. Its heading does not
  // look at the thread, which may be undefined here.
  if (kind === "none") lanes.set("all", { ...headings.none(threads[0]!), threads: [] });
  for (const thread of threads) {
    const heading = headings[kind](thread);
    // The first thread of a lane settles its heading, and later ones with the same id only join
    // it.
    const lane = lanes.get(heading.id) ?? { ...heading, threads: [] };
    lane.threads.push(thread);
    lanes.set(heading.id, lane);
  }
  return inOrder([...lanes.values()], kind);
}

function timeLanes(threads: readonly ThreadSummary[], now: number): SwimLane[] {
  // The limits include their last moment: exactly three days is still recent. A time ahead of now
  // gives a negative age and falls in the first lane.
  const laneOf = ({ updatedAt }: ThreadSummary) =>
    ages.find(({ oldest }) => now - updatedAt.getTime() <= oldest * DAY)!.id;
  const byLane = Map.groupBy(threads, laneOf);
  // All three ages come back even when they hold no threads, unlike the lanes that are made from
  // the threads themselves.
  return ages.map(({ oldest: _, ...heading }) => ({ ...heading, threads: byLane.get(heading.id) ?? [] }));
}

/**
 * Owners and projects can be any names, so they go by the alphabet without regard to case or
 * accents. The other kinds follow their tables, where the place of a label is its rank: "Needs
 * update" is 0 and "No PR" is 4.
 */
function inOrder(lanes: SwimLane[], kind: SwimLaneKind): SwimLane[] {
  if (kind === "owner" || kind === "project") {
    return lanes.sort((one, other) => one.label.localeCompare(other.label, undefined, { sensitivity: "base" }));
  }
  const order = [...(kind === "source" ? sources : pullRequests).values()].map(({ label }) => label);
  return lanes.sort((one, other) => order.indexOf(one.label) - order.indexOf(other.label));
}
