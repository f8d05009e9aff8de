const COMMAND = /^\/deep-test(?!\S)/i;

const TASK =
  "Test this branch end to end, against what it was built to do. Learn that from its commits and from this thread. " +
  "Seed the data that it takes, use the product as its users would, and report what works, what does not, and what you " +
  "could not try. Do not change the product itself.";

/** What an engine is given of `/deep-test`: it knows no commands. Every other prompt stays as it is. */
export function deepTestPromptForModel(prompt: string): string {
  if (!COMMAND.test(prompt)) return prompt;
  const focus = prompt.replace(COMMAND, "").trim();
  return focus ? `${TASK}\n\nFocus on this: ${focus}` : TASK;
}
