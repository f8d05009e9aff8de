/** Whether somebody still waits for a call. */
export type IsWanted = () => boolean;

type Call<Answer> = { answer: Promise<Answer>; callers: AbortSignal[] };

/**
 * Answers that cost money. Who loses the connection while one is made, and asks the same again, gets that answer and
 * pays nothing more.
 */
export class SharedCalls<Answer extends { ok: boolean }> {
  readonly #calls = new Map<string, Call<Answer>>();

  /** `callerGone` fires when the caller can't hear the answer any more. */
  async run(question: string, callerGone: AbortSignal, work: (isWanted: IsWanted) => Promise<Answer>): Promise<Answer> {
    const call = this.#calls.get(question) ?? this.#start(question, work);
    call.callers.push(callerGone);
    const answer = await call.answer;
    if (!callerGone.aborted || !answer.ok) this.#calls.delete(question);
    return answer;
  }

  #start(question: string, work: (isWanted: IsWanted) => Promise<Answer>): Call<Answer> {
    const callers: AbortSignal[] = [];
    // The first caller is on its way in.
    const call = { answer: Promise.resolve().then(() => work(() => callers.some(({ aborted }) => !aborted))), callers };
    this.#calls.set(question, call);
    return call;
  }
}
