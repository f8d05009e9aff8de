/** The command word with the blanks after it. */
const GOAL_TOKEN = /(?<!\S)\/goal(?!\S)[ \t]*/gi;

/** The arguments of the `/goal` command that a prompt carries anywhere, or null. */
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
