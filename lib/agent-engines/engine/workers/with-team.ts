/*
 * Makes a team for a turn and returns a copy of the turn whose steering goes through that team and
 * whose tools also include the team's.
 */
import type { Turn } from "../driver.ts";
import type { ToolRun } from "../tool-run.ts";
import { Team } from "./team.ts";
import { teamTools } from "./team-tools.ts";

/** Gives a turn sub-agents. */
export function withTeam(turn: Turn, run: ToolRun, signal: AbortSignal): { turn: Turn; team: Team } {
  const { emit, callIds, record, steering, tools } = turn;
  const team = new Team({ ...run, emit, callIds, record, signal }, steering);
  return { turn: { ...turn, steering: team.steering, tools: [...tools, ...teamTools(team, run.payload.input)] }, team };
}
