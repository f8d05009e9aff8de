/** Whether somebody still waits for a call. */
export type IsWanted = () => boolean;

type Call<Answer> = { answer: Promise<Answer>; callers: AbortSignal[] };

/** Work that costs money. Who asks the same while it is under way gets the same answer, and pays nothing more. */
export class SharedCalls<Answer> {
  readonly #calls = new Map<string, Call<Answer>>();

  /** `callerGone` fires when the caller can't hear the answer any more. */
  run(question: string, callerGone: AbortSignal, work: (isWanted: IsWanted) => Promise<Answer>): Promise<Answer> {
    const call = this.#calls.get(question) ?? this.#start(question, work);
    call.callers.push(callerGone);
    return call.answer;
  }

  #start(question: string, work: (isWanted: IsWanted) => Promise<Answer>): Call<Answer> {
    const callers: AbortSignal[] = [];
    // The first caller is on its way in.
    const answer = Promise.resolve()
      .then(() => work(() => callers.some(({ aborted }) => !aborted)))
      .finally(() => this.#calls.delete(question));
    const call = { answer, callers };
    this.#calls.set(question, call);
    return call;
  }
}
