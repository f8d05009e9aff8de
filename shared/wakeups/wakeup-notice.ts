/** The first line of the prompt by which a wake-up or a schedule starts a turn. */
export const WAKEUP_NOTE_HEAD =
  "[Wake-up from Tarn: this turn was started by the wake-up you set, not by a message from the person.]";
export const SCHEDULE_NOTE_HEAD =
  "[Scheduled run from Tarn: this turn was started by a schedule on this thread, not by a message from the person.]";
export const WAKEUP_NOTE_REASON = { wakeup: "You asked to be woken for: ", schedule: "Scheduled for: " };
/** What follows it is for the agent only. */
export const WAKEUP_NOTE_CLOSING = "Pick up where the thread left off.";

export type WakeupNotice = {
  kind: "wakeup" | "schedule";
  reason: string;
  /** The times as they are written. */
  dueAt: string | null;
  firedAt: string | null;
  lateBy: string | null;
  prompt: string | null;
  run: { number: number; of: number } | { last: true } | null;
};

const HEADS = new Map([
  [WAKEUP_NOTE_HEAD, "wakeup" as const],
  [SCHEDULE_NOTE_HEAD, "schedule" as const],
]);

/** What people read in place of the note. */
export const wakeupTitle = ({ kind, reason }: Pick<WakeupNotice, "kind" | "reason">): string =>
  [kind === "wakeup" ? "Started by a wake-up" : "Scheduled run", reason].filter(Boolean).join(" · ");

/** Reads the prompt of a run that a wake-up or a schedule started. Any other text is no notice. */
export function parseWakeupNotice(text: string): WakeupNotice | null {
  const [head = "", second = "", third = "", ...rest] = text.replaceAll("\r\n", "\n").split("\n");
  const kind = HEADS.get(head.trim());
  if (!kind) return null;

  const prefix = WAKEUP_NOTE_REASON[kind];
  const times = /^Due (\S+); it is now (\S+)\.$/.exec(third.trim());
  const notice: WakeupNotice = {
    kind,
    reason: second.startsWith(prefix) ? second.slice(prefix.length).trim() : "",
    dueAt: times?.[1] ?? null,
    firedAt: times?.[2] ?? null,
    lateBy: null,
    prompt: null,
    run: null,
  };
  const prompt: string[] = [];
  for (const line of rest) {
    if (line.startsWith(WAKEUP_NOTE_CLOSING)) break;
    const late = /^This is late by ([^:]*)/.exec(line);
    const run = /^This is run (\d+) of at most (\d+) \(schedule /.exec(line);
    if (late) notice.lateBy = late[1]!.trim();
    else if (run) notice.run = { number: Number(run[1]), of: Number(run[2]) };
    else if (line.startsWith("This is the schedule's last run")) notice.run = { last: true };
    else prompt.push(line);
  }
  notice.prompt = prompt.join("\n").trim() || null;
  return notice;
}
