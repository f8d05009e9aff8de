/*
 * Turns what is known of an environment into a tone and a few words, for the whole and for a
 * single card. For the whole the first check that fits wins, so a start in progress hides stopped
 * apps, and stopped apps hide unhealthy ones.
 */
import type { Tone } from "#kit/tones.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import type { EnvironmentCard } from "../../shell/services/environment/environment-cards.ts";
import type { EnvironmentSource } from "./environment-source.ts";

type Standing = { tone: Tone; text: string; live?: boolean };

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** How an environment stands as a whole, in a few words. */
export function environmentStanding(source: EnvironmentSource): Standing {
  if (!source.present) return { tone: "neutral", text: capital(source.statusLabel) };
  if (source.startingNote) return { tone: "active", text: source.startingNote, live: true };
  const apps = source.cards.filter(({ kind }) => kind === "app");
  if (source.statusLabel !== "running" || apps.length === 0) {
    return { tone: source.statusLabel === "running" ? "success" : "neutral", text: capital(source.statusLabel) };
  }
  const all = counted(apps.length, "app");
  const stopped = apps.filter(({ processRunning }) => !processRunning).length;
  const why = apps.some(({ setupFailed }) => setupFailed) ? "Setup failed: " : "";
  // One app of three stopped and a setup failed: "Setup failed: 1 of 3 apps stopped".
  if (stopped > 0) return { tone: "attention", text: `${why}${stopped} of ${all} stopped` };
  const unhealthy = apps.filter(({ statusLabel }) => statusLabel === "unhealthy").length;
  if (unhealthy > 0) return { tone: "attention", text: `${unhealthy} of ${all} unhealthy` };
  return { tone: "success", text: `${all} running` };
}

const WORDS: Record<string, string> = { up: "Running", error: "Failed", exited: "Ended", "not-run": "Not run" };

/**
 * Only an exit code other than 0 is shown as a number: 1 gives "Exit 1", while 0 with the status
 * "exited" gives "Ended".
 */
export const statusWord = ({ exitCode, statusLabel, processRunning }: EnvironmentCard): string =>
  exitCode && !processRunning ? `Exit ${exitCode}` : (WORDS[statusLabel] ?? capital(statusLabel));
