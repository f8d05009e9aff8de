/*
 * Builds the three tools through which a lead directs its sub-agents: `Task`, `TaskMessage` and
 * `TaskStop`. The run's input decides what the `Task` schema and description tell the model, and
 * the same input is checked again when a call arrives. A call becomes one brief, or one for each
 * workstream, and goes to `team.start`; the other two tools pass a worker's id on to the team. No
 * state is kept here: which workers live, and what may still be said to them, is for `Team` to
 * know.
 */
import { z } from "zod";
import type { EngineInput } from "../../run-payload.ts";
import { DESKTOP_TOOL_CATALOG } from "../../tool-catalog.ts";
import { NOT_TOLD } from "../input-schema.ts";
import type { EngineTool } from "../tool.ts";
import { textResult } from "../tools/toolkit.ts";
import type { Team } from "./team.ts";
import { implementersAtOnce } from "./worker-model.ts";
import { text } from "./worker-prompt.ts";

const MOST_WORKSTREAMS = 8;

const description = z.string().min(1).describe("A few words that tell the person what this is about.");
const agent = z.string().optional().describe("The name of an agent that the person described.");
const model = z.string().optional().describe("The model, by its name. Leave it out for the usual one.");
const scope = z
  .object({ paths: z.array(z.string().min(1)).min(1) })
  .optional()
  .describe("The files and folders that it may change.");
const verificationCommands = z.array(z.string().min(1)).optional().describe("With what it checks its change.");

/** Models are told of no argument that could bring about nothing in this run. */
function taskSchemaOf(input: EngineInput) {
  // The argument stays in the schema either way and is only marked, so its type does not change
  // and a call that fills it in still parses. An absent list and an empty one both count as of no
  // use.
  const toldIf = <Schema extends z.ZodType>(isOfUse: unknown, schema: Schema) =>
    isOfUse ? schema : schema.meta(NOT_TOLD);
  const assignment = {
    subagent_type: toldIf(input.agentDefinitions?.length, agent),
    model: toldIf(input.workerModels?.length, model),
    scope: toldIf(mayImplement(input), scope),
    verificationCommands: toldIf(mayImplement(input), verificationCommands),
  };
  return z.object({
    description,
    prompt: z
      .string()
      .optional()
      .describe("The whole brief. With `workstreams`, what all of them have to know; otherwise it is required."),
    mode: z.enum(["explore", "implement"]).default("explore"),
    ...assignment,
    background: z.boolean().optional(),
    workstreams: z
      .array(z.object({ description, prompt: z.string().min(1), ...assignment }))
      .min(1)
      .max(MOST_WORKSTREAMS)
      .optional(),
  });
}
/**
 * The schema differs from run to run only in its marks, so one type inferred from the function
 * fits them all.
 */
type TaskSchema = ReturnType<typeof taskSchemaOf>;
type Assignment = Pick<z.infer<TaskSchema>, "subagent_type" | "model" | "scope" | "verificationCommands">;

const workerId = z.string().min(1).describe("The id of the sub-agent, as Task gave it.");
const messageSchema = z.object({ workerId, message: z.string().min(1) });
const stopSchema = z.object({ workerId });

/** Whether the run may have sub-agents that change files. */
const mayImplement = ({ mode, implementerSubagent }: EngineInput) =>
  mode === "implementing" && implementerSubagent !== undefined;

/** With what a lead starts sub-agents, tells them something, and stops them. */
export function teamTools(team: Team, input: EngineInput): EngineTool[] {
  const Task: EngineTool<TaskSchema> = {
    name: "Task",
    wireName: DESKTOP_TOOL_CATALOG.Task.wireName,
    description: describeTask(input),
    input: taskSchemaOf(input),
    changes: false,
    async run(args, use) {
      // `task` is what remains: the four fields of an assignment, which also serve as defaults for
      // the workstreams.
      const { prompt = "", mode, background = false, workstreams, description, ...task } = args;
      // `mode` offers "implement" in every run, so a run that may not change files has to refuse
      // it here.
      if (mode === "implement" && !mayImplement(input)) throw new Error("No sub-agent can change files in this run.");
      // Each workstream must have a prompt of its own, so only a call without them depends on the
      // shared one.
      if (!workstreams && !prompt) throw new Error("The sub-agent needs a brief: fill in `prompt`.");
      // A call `c1` with two workstreams gives the workers `c1:ws-1` and `c1:ws-2`. What a stream
      // states replaces the call's value as a whole: its `scope` is not joined with the shared
      // one, while a `model` that it leaves out comes from the call.
      const briefs = workstreams?.map(({ description, prompt: own, ...stream }, index) => ({
        id: `${use.id}:ws-${index + 1}`,
        description,
        ...assigned([prompt, own], { ...task, ...stream }),
      }));
      // A single worker has the id of the call itself, without a suffix.
      const only = { id: use.id, description, ...assigned([prompt], task) };
      return await team.start({ mode, background, description, briefs: briefs ?? [only], args }, use);
    },
  };
  const TaskMessage: EngineTool<typeof messageSchema> = {
    name: "TaskMessage",
    wireName: DESKTOP_TOOL_CATALOG.TaskMessage.wireName,
    description: "Tells a sub-agent something that changes or adds to its brief. It reads that at its next step.",
    input: messageSchema,
    changes: false,
    // `team.send` throws for a worker that is unknown, has ended or is being stopped, so the
    // answer below is given only when the message was accepted.
    async run({ workerId, message }) {
      team.send(workerId, message);
      return textResult("The sub-agent reads the message at its next step.");
    },
  };
  const TaskStop: EngineTool<typeof stopSchema> = {
    name: "TaskStop",
    wireName: DESKTOP_TOOL_CATALOG.TaskStop.wireName,
    description: "Stops a sub-agent whose work is no longer needed.",
    input: stopSchema,
    changes: false,
    async run({ workerId }) {
      team.stop(workerId);
      return textResult("The sub-agent is stopped.");
    },
  };
  return [Task, TaskMessage, TaskStop];
}

/** Who works on a brief, and everything that stands in it. */
function assigned(texts: string[], { subagent_type: agent, model, scope, verificationCommands = [] }: Assignment) {
  // Scope and commands reach the worker as sentences of its brief. Parts that are undefined, false
  // or empty drop out: with the texts "" and "Read a.ts" and nothing else, the prompt is just
  // "Read a.ts", without blank lines before it.
  const parts = [
    ...texts,
    scope && `Change nothing outside ${scope.paths.join(", ")}.`,
    verificationCommands.length > 0 && `Check your change with:\n${verificationCommands.join("\n")}`,
  ];
  // Agent and model are still the names that the lead wrote; `Team` looks them up when it makes
  // the worker's task.
  return { prompt: parts.filter(Boolean).join("\n\n"), agent, model };
}

function describeTask(input: EngineInput): string {
  // The count told to the model comes from the same function that sizes the team's slots for
  // implementers, so the two agree.
  const implement = mayImplement(input)
    ? text("task-implementers", { count: implementersAtOnce(input) })
    : "not available in this run.";
  const agents = (input.agentDefinitions ?? []).map((known) => `- ${known.name}: ${known.description}`);
  const models = (input.workerModels ?? []).map(({ label }) => `- ${label}`);
  return [
    text("task", { implement }),
    ...(agents.length > 0 ? [`Agents for \`subagent_type\`:\n${agents.join("\n")}`] : []),
    ...(models.length > 0 ? [`Models for \`model\`:\n${models.join("\n")}`] : []),
  ].join("\n\n");
}
