/** What main answers a page. An error that the shell itself carried would reach the page in words of the shell. */
export type Answer = { value: unknown } | { failure: string };

export async function answerWith(work: () => Promise<unknown>): Promise<Answer> {
  try {
    return { value: await work() };
  } catch (error) {
    return { failure: error instanceof Error ? error.message : String(error) };
  }
}

export function readAnswer(answer: Answer): unknown {
  if ("failure" in answer) throw new Error(answer.failure);
  return answer.value;
}
