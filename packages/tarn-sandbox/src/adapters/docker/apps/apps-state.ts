/*
 * Turns the tab-separated lines that the status script prints into lookups by unit name, port and
 * folder. The first field of a line picks its kind, and a line of another kind, or with too few
 * fields, is passed over. Order counts for ports: a "P" line adds to a unit that an earlier "A"
 * line has put into the map, and is dropped when there is none.
 */
import { REPO_DIR } from "#shared/sandbox/unit-names.ts";
import type { AppsState, UnitState } from "./app-records.ts";

const DIGITS = /^\d+$/;
const MAX_PORT = 65_535;

/** Reads what the status script prints. */
export function parseAppsState(text: string): AppsState {
  const apps = new Map<string, UnitState>();
  const listening = new Map<number, { loopbackOnly: boolean }>();
  const connected = new Set<number>();
  const repoSetupsDone = new Set<string>();
  for (const line of text.split("\n")) {
    const [kind, ...fields] = line.split("\t");
    // Seven fields are enough although `unitState` reads eight: without the last one, `setupDone`
    // is false.
    if (kind === "A" && fields.length >= 7) {
      const unit = unitState(fields);
      apps.set(unit.name, unit);
    } else if (kind === "P" && fields.length >= 2) {
      const unit = apps.get(fields[0]!);
      const port = Number(fields[1]);
      // A server may listen on several addresses.
      if (unit && isPort(port)) unit.ports = [...new Set([...(unit.ports ?? []), port])];
    } else if (kind === "R" && fields[1] === "1") {
      const dir = fields[0]!;
      if (dir === "." || REPO_DIR.test(dir)) repoSetupsDone.add(dir);
    } else if (kind === "C" && fields[1] === "0") {
      connected.add(Number(fields[0]));
    } else if (kind === "L" && fields.length >= 2) {
      const port = Number(fields[0]);
      if (!isPort(port)) continue;
      // One address beyond loopback settles it for the port, in whatever order the lines come: "1"
      // then "0", or "0" then "1", both give `loopbackOnly: false`.
      listening.set(port, { loopbackOnly: fields[1] === "1" && listening.get(port)?.loopbackOnly !== false });
    }
  }
  return { apps, listening, connected, repoSetupsDone };
}

export function isPort(port: number): boolean {
  return Number.isInteger(port) && port > 0 && port <= MAX_PORT;
}

/**
 * Exit codes that are not plain digits drop out, so "0,,137" gives [0, 137] and an empty field
 * gives none.
 */
function unitState(fields: readonly string[]): UnitState {
  const [name, known, alive, started, stopped, exits, phase, setupDone] = fields;
  return {
    name: name!,
    known: known === "1",
    alive: alive === "1",
    startedAt: DIGITS.test(started!) ? Number(started) : null,
    stopped: stopped === "1",
    exitCodes: exits!
      .split(",")
      .filter((code) => DIGITS.test(code))
      .map(Number),
    phase: phase === "setup" || phase === "startup" || phase === "done" ? phase : null,
    setupDone: setupDone === "1",
  };
}
