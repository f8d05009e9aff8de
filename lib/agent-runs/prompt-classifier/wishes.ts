const FANOUT = [
  "fan[\\s-]?out",
  "spawn\\b[^.?!\\n]{0,80}\\bthreads?",
  "(?:one|a|separate|new|individual) threads? (?:per|for each)",
  "threads? for (?:each|every)",
  "(?:start|open|create|make|spin up|kick off|launch) (?:(?:a|another|one) )?(?:(?:new|separate|fresh) )?threads?",
];
const BUILD_PLAN = [
  "(?:build|implement|execute|start building|begin building) (?:(?:it|this|the|that) ?)?plan",
  "(?:build|implement) (?:it|this)",
  "build(?: (?:it|this|the plan|this plan))? (?:here|in (?:(?:a|this|new|a new|this new) )?thread)",
  "go ahead and (?:build|implement)\\b[^.?!\\n]{0,30}\\bplan",
];

const anyOf = (phrases: readonly string[]) => new RegExp(`\\b(?:${phrases.join("|")})\\b`, "i");
const fanout = anyOf(FANOUT);
const buildPlan = anyOf(BUILD_PLAN);

/** Whether a prompt asks for its work to be spread over new threads. */
export function detectFanoutIntent(prompt: string): boolean {
  return fanout.test(prompt);
}

/** Whether a prompt asks for a plan to be built. */
export function detectBuildPlanIntent(prompt: string): boolean {
  return buildPlan.test(prompt);
}
