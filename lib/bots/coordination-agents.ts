import { isSpecialist, type SpecialistSlug } from "./specialist-personas.ts";

/** The bot of a turn in which the application's own agent leads. */
export const COORDINATOR_BOT = "project_lead";

/** Works where nobody can answer it, and keeps a memory of its own. */
export type CoordinationAgent = SpecialistSlug | typeof COORDINATOR_BOT;

export function isCoordinationAgent(slug: string | null | undefined): slug is CoordinationAgent {
  return slug === COORDINATOR_BOT || isSpecialist(slug ?? undefined);
}
