import { SETUP_END_MARKER } from "#shared/sandbox/setup-outcome.ts";
import { formatDuration } from "../../shell/base/format-duration.ts";

const time = new Intl.DateTimeFormat(undefined, { timeStyle: "medium", hourCycle: "h23" });
/** Stands in a mark for the end of a line. */
const LINE_END = /\u001e/g;

/** A text in the style of these parameters, for whatever draws command output. */
const styled = (parameters: string, text: string) => `\u001b[${parameters}m${text}\u001b[0m`;

type Marker = [pattern: RegExp, draw: (...fields: string[]) => string];

/** What the sandbox writes between the output of commands, and how the person reads it. */
const MARKERS: readonly Marker[] = [
  [
    /^@@TWK_CMD (\d+) (.*)$/,
    (start, command) =>
      `\n${styled("1;36", `$ ${command.replace(LINE_END, "\n  ")}`)} ${styled("2", time.format(Number(start)))}`,
  ],
  [
    /^@@TWK_END \d+ (\d+) (\d+)$/,
    (code, ms) => {
      const worked = Number(code) === 0;
      return styled(worked ? "2" : "1;31", `↳ ${worked ? "ok" : `exit ${code}`} · ${formatDuration(Number(ms))}`);
    },
  ],
  [/^@@TWK_SETUP_START \d+$/, () => ""],
  [
    SETUP_END_MARKER,
    (code, ms) =>
      styled("1", `■ finished in ${formatDuration(Number(ms))}${Number(code) === 0 ? "" : ` (exit ${code})`}`),
  ],
];

/** A log with the sandbox's marks between commands turned into lines that a person reads. */
export function setupLogToAnsi(log: string): string {
  return log.split("\n").map(readableLine).join("\n");
}

function readableLine(line: string): string {
  if (!line.startsWith("@@TWK_")) return line;
  for (const [pattern, draw] of MARKERS) {
    const fields = pattern.exec(line)?.slice(1);
    if (fields) return draw(...fields);
  }
  return line;
}
