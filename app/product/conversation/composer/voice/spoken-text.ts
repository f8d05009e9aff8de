type SpokenTextOptions = {
  /** What stands in the prompt already. */
  before: string;
  write(text: string): void;
};

export type SpokenText = ReturnType<typeof createSpokenText>;

const joined = (...texts: readonly string[]): string => texts.join(" ").replace(/\s+/g, " ").trim();

/** Keeps what was said behind what was written before, while the words may still change. */
export function createSpokenText({ before, write }: SpokenTextOptions) {
  const gap = before === "" || /\s$/.test(before) ? "" : " ";
  /** From the times before the recogniser started again. */
  let earlier = "";
  let heard = "";
  return {
    /** All that the recogniser has heard since it started. */
    hear(transcripts: readonly string[]): void {
      heard = joined(...transcripts);
      const said = joined(earlier, heard);
      write(said ? before + gap + said : before);
    },
    /** The recogniser starts anew, and tells nothing twice. */
    goOn(): void {
      earlier = joined(earlier, heard);
      heard = "";
    },
    isEmpty: (): boolean => joined(earlier, heard) === "",
  };
}
