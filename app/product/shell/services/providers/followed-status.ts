import { until } from "@vueuse/core";
import { shallowRef } from "vue";
import { CheckedLoad } from "./checked-load.ts";

/** What the controller last told. */
export type Told<Value> = {
  /** The latest answer; a failure keeps it. */
  value: Value | null;
  /** Why the last look failed, or null. */
  failure: unknown;
  /** It has been changing for longer than that should take. */
  isStalled: boolean;
};

/** Whether something will soon be otherwise by itself, keeps the person from working, or stays as it is. */
export type Course = "changing" | "lacking" | "steady";

/** The waits between looks at what is changing, in milliseconds. The last one goes on. */
const CHANGING_DELAYS = [300, 700, 1_000, 1_500];
/** Looks in a row that find it changing; about half a minute. */
const MAX_CHANGING_LOOKS = 20;
/** The person may mend it at any time, and nobody tells the window. */
const LACKING_DELAY = 5_000;

type Options<Value> = {
  read(check: boolean): Promise<Value>;
  courseOf(value: Value): Course;
  /** Whether a failure is for good. */
  isFinal(failure: unknown): boolean;
};

/** How one thing stands, looked at again by itself for as long as that may change. */
export class FollowedStatus<Value> {
  /** Null until the first answer. */
  readonly told = shallowRef<Told<Value> | null>(null);
  readonly #options: Options<Value>;
  readonly #load: CheckedLoad;
  #changingLooks = 0;
  #replacements = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isDisposed = false;

  constructor(options: Options<Value>) {
    this.#options = options;
    this.#load = new CheckedLoad((check) => this.#look(check));
  }

  /** With `check` the controller looks anew, too. Never fails. */
  refresh(check: boolean): Promise<void> {
    if (check) this.#changingLooks = 0;
    return this.#load.run(check);
  }

  /** Reads it again. What was not there is looked at anew. */
  lookAgain(): Promise<void> {
    return this.refresh(this.told.value !== null && this.#course() !== "steady");
  }

  /** Resolves when it is as well known as it can be now. */
  async settled(): Promise<void> {
    const { told } = this;
    if (!told.value || told.value.failure || told.value.isStalled) await this.refresh(false);
    await until(() => this.#isDisposed || told.value!.isStalled || this.#course() !== "changing").toBe(true);
  }

  /** Takes an answer that is newer than those on their way. */
  replace(value: Value): void {
    this.#replacements++;
    this.told.value = { value, failure: null, isStalled: false };
  }

  /** Ends the looks; answers that are still on their way are dropped. */
  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#timer);
  }

  async #look(check: boolean): Promise<void> {
    const replacements = this.#replacements;
    let answer: Pick<Told<Value>, "value" | "failure">;
    try {
      answer = { value: await this.#options.read(check), failure: null };
    } catch (failure) {
      answer = { value: this.told.value?.value ?? null, failure };
    }
    if (this.#isDisposed) return;
    if (replacements === this.#replacements) this.#take(answer);

    clearTimeout(this.#timer);
    const delay = this.#delay();
    if (delay !== null) this.#timer = setTimeout(() => void this.refresh(false), delay);
  }

  #take(answer: Pick<Told<Value>, "value" | "failure">): void {
    const isChanging = !answer.failure && this.#options.courseOf(answer.value!) === "changing";
    this.#changingLooks = isChanging ? this.#changingLooks + 1 : 0;
    this.told.value = { ...answer, isStalled: this.#changingLooks > MAX_CHANGING_LOOKS };
  }

  #delay(): number | null {
    const course = this.#course();
    if (course === "steady") return null;
    if (course === "lacking" || this.told.value!.isStalled) return LACKING_DELAY;
    return CHANGING_DELAYS[this.#changingLooks - 1] ?? CHANGING_DELAYS.at(-1)!;
  }

  #course(): Course {
    const { value, failure } = this.told.value!;
    if (failure) return this.#options.isFinal(failure) ? "steady" : "lacking";
    return this.#options.courseOf(value!);
  }
}
