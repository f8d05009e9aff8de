/*
 * Runs shell commands for the model and keeps track of those that outlive the call that started
 * them. A command that still runs when Bash answers goes into `jobs` under an id, by which
 * BashOutput and BashKill find it again. The three tools share that map, and a stop of everything
 * in it is handed to `ending`.
 */
import { resolve } from "node:path/posix";
import { z } from "zod";
import { inTime, unlessAborted } from "#shared/waiting.ts";
import type { ToolOutcome } from "../tool.ts";
import { Command, type CommandRecord, liveOutput } from "./commands.ts";
import { type ToolBody, type Toolkit, toolBody } from "./toolkit.ts";

const DEFAULT_TIMEOUT_MS = 5 * 60_000;
const LONGEST_TIMEOUT_MS = 60 * 60_000;
/** How long a server may take to fail at its start. */
const START_MS = 1_000;
/** How long a look at a command waits for news, so that the model need not look again and again. */
const NEWS_MS = 10_000;

const jobSchema = z.object({ jobId: z.string().min(1).describe("The id that Bash gave for the command.") });

/** The shell, with the commands that go on in the background. */
export function shellTools(kit: Toolkit): Record<"Bash" | "BashOutput" | "BashKill", ToolBody> {
  const { place, results, work, ending, readOnlyShell } = kit;
  const jobs = new Map<string, Command>();
  let count = 0;
  // The map is read only when this runs, so commands that were kept later are stopped too.
  ending.defer(async () => void (await Promise.all([...jobs.values()].map((job) => job.stop()))));

  // Numbers are not used twice, and a command stays in the map after its end, so the model can
  // still ask for its last output.
  const keep = (command: Command) => {
    const jobId = `job-${++count}`;
    jobs.set(jobId, command);
    return jobId;
  };
  const jobOf = (jobId: string) => {
    const job = jobs.get(jobId);
    if (!job) throw new Error(`There is no ${jobId} in this run.`);
    return job;
  };
  // Without BashOutput the model could not look at a running command again. So `background` is
  // then not offered, and a command in the foreground is not moved there.
  const hasBackground = kit.names.has("BashOutput");

  const Bash = toolBody({
    description: describeShell(kit),
    input: z.object({
      command: z.string().min(1),
      cwd: z.string().optional().describe("The folder to run it in. The one where you started when left out."),
      timeoutMs: z
        .int()
        .min(1)
        .max(LONGEST_TIMEOUT_MS)
        .optional()
        .describe(
          `When to end it, ${DEFAULT_TIMEOUT_MS} when left out. Give long builds and test suites the time they need.`,
        ),
      ...(hasBackground && {
        background: z
          .boolean()
          .optional()
          .describe(
            "Let it go on, at most until your turn ends, and answer at once with a jobId. For servers and watchers.",
          ),
      }),
    }),
    async run({ command: text, cwd = place.startFolder, timeoutMs, ...options }, use) {
      // The schema has this field only when the background is offered, hence the check with `in`.
      const isBackground = "background" in options && options.background === true;
      let isLive = true;
      // A relative `cwd` counts from the workspace folder. Without `timeoutMs` a command in the
      // foreground ends after five minutes, while one in the background has no limit of its own.
      const command = new Command({
        place,
        command: text,
        cwd: resolve(place.folder, cwd),
        readOnly: readOnlyShell,
        timeoutMs: timeoutMs ?? (isBackground ? undefined : DEFAULT_TIMEOUT_MS),
        // Output that arrives after Bash has answered must not go out as live output of a call
        // that is over. BashOutput gives it instead.
        onLive: (chunk) => isLive && use.emit(liveOutput(use.id, chunk)),
      });
      // Resolving this ends the wait but not the command, which then becomes a job like one
      // started in the background.
      const moved = Promise.withResolvers<void>();
      if (isBackground) {
        work.add(command.ended);
        // One that fails at once says so here.
        await inTime(command.ended, START_MS, () => {});
      } else {
        work.add(command.ended, hasBackground ? moved.resolve : undefined);
        // An abort of the call stops a command in the foreground. One in the background is not
        // tied to the signal and goes on.
        await unlessAborted(Promise.race([command.ended, moved.promise]), use.signal, () => command.stop());
      }
      isLive = false;
      // Only what still runs gets an id. A server that fails within its first second is reported
      // as ended, without a job; the first one that goes on becomes "job-1".
      return recordResult(await command.report(results, command.isRunning ? keep(command) : undefined));
    },
  });

  const BashOutput = toolBody({
    description:
      "Gives what a background command wrote since you last looked, and whether it still runs. " +
      `Without news it waits up to ${NEWS_MS / 1_000} seconds for some.`,
    input: jobSchema,
    async run({ jobId }, { signal }) {
      const job = jobOf(jobId);
      // A command that has ended brings no more news, so its report comes without a wait.
      if (job.isRunning) await job.news(NEWS_MS, signal);
      return recordResult(await job.report(results, jobId));
    },
  });

  const BashKill = toolBody({
    description: "Ends a background command with everything that it started.",
    input: jobSchema,
    async run({ jobId }) {
      const job = jobOf(jobId);
      // The stop is awaited first, so that the report tells how the command ended.
      await job.stop();
      return recordResult(await job.report(results, jobId));
    },
  });

  return { Bash, BashOutput, BashKill };
}

function describeShell({ readOnlyShell, names, place }: Toolkit): string {
  // A copy comes without its repository's history.
  const hasHistory = place.kind === "folder";
  if (readOnlyShell)
    return (
      "Runs a shell command that looks but cannot touch: the workspace is read-only, there is no network, and what it writes to $TMPDIR is gone afterwards. " +
      `Use it to investigate, as with ${hasHistory ? "`git log`, `git blame`" : "`jq`, `sqlite3`"} or a small script. Results come back through its output.`
    );
  const goesOn = names.has("BashOutput") ? " For a server or a watcher set `background`." : "";
  return (
    `Runs a command in a shell and gives its output and exit code. Use it for builds, tests${hasHistory ? ", Git" : ""} and package managers. ` +
    "To read, find, search and change files use the tools for that: they are faster, and the person sees what you did. " +
    "Each call is a new shell, so a `cd` or a variable does not last; nothing can be typed into it. " +
    `Everything that a command started ends with it, also after an "&".${goesOn}`
  );
}

function recordResult(record: CommandRecord): ToolOutcome {
  // The record goes out twice, as JSON text in the content and as an object in `result`.
  return { ok: true, content: [{ type: "text", text: JSON.stringify(record) }], result: record };
}
