/** What makes a finding repairable in one turn. */
export type RepairCriteria = {
  /** What must hold after the repair. */
  invariant: string;
  /** Neighbouring cases of the same. */
  siblingCases: string[];
  acceptanceCheck: string;
};

const LABELS = ["invariant", "sibling cases", "acceptance check"] as const;
const LINE =
  /^[ \t]*(?:[-*][ \t]+)?(?:\*\*)?(Invariant|Sibling cases|Acceptance check)(?:\*\*)?:[ \t]*(?:\*\*)?[ \t]*(\S.*?)[ \t]*\r?$\n?/gim;

const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/** Criteria are whole or none. */
export function coerceRepairCriteria(value: unknown): RepairCriteria | undefined {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return undefined;
  const fields = value as Record<string, unknown>;
  const invariant = textOf(fields["invariant"]);
  const acceptanceCheck = textOf(fields["acceptanceCheck"]);
  const cases = fields["siblingCases"];
  const siblingCases = Array.isArray(cases) ? cases.map(textOf).filter(Boolean) : [];
  return invariant && acceptanceCheck && siblingCases.length > 0
    ? { invariant, siblingCases, acceptanceCheck }
    : undefined;
}

/** Takes the criteria out of a text that has them all in lines of their own. */
export function splitRepairCriteria(text: string): { body: string; repair?: RepairCriteria } {
  const found = [...text.matchAll(LINE)];
  const [invariant, cases, acceptanceCheck] = LABELS.map(
    (label) => found.find(([, name]) => name!.toLowerCase() === label)?.[2],
  );
  const repair = coerceRepairCriteria({ invariant, siblingCases: cases?.split(";"), acceptanceCheck });
  return repair ? { body: text.replace(LINE, "").trim(), repair } : { body: text };
}

export function formatRepairCriteria({ invariant, siblingCases, acceptanceCheck }: RepairCriteria): string {
  const lines = [
    ["Invariant", invariant],
    ["Sibling cases", siblingCases.join("; ")],
    ["Acceptance check", acceptanceCheck],
  ];
  return lines.map(([label, value]) => `${label}: ${value!.replace(/\s+/g, " ").trim()}`).join("\n");
}
