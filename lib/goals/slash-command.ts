/** The command word, where the prompt begins or ends. In between it is only mentioned, as in a log of requests. */
const GOAL_TOKEN = /^\s*\/goal(?!\S)|(?<!\S)\/goal\s*$/gi;

/** The arguments of the `/goal` command that a prompt carries, or null. */
export function parseGoalSlashCommand(text: string): { slug: "goal"; args: string } | null {
  const args = text.replace(GOAL_TOKEN, "");
  return args === text ? null : { slug: "goal", args: args.trim() };
}

/** What an engine is given of a prompt: it knows no commands. */
export function goalPromptForModel(prompt: string): string {
  const command = parseGoalSlashCommand(prompt);
  if (!command) return prompt;
  if (command.args.toLowerCase() === "resume") return "Resume work on this thread’s standing goal.";
  return `Standing goal for this thread (set with /goal):\n\n${command.args}`;
}
