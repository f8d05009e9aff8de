/** What turns speech into text: the browser's own recognition, which some browsers still know by its first name. */
export type SpeechRecogniser = {
  lang: string;
  /** Goes on after the first sentence. */
  continuous: boolean;
  /** Tells words while it may still change them. */
  interimResults: boolean;
  /** Browsers that know of no track listen to the microphone that the system has chosen. */
  start(track?: MediaStreamTrack): void;
  /** Ends with what it has heard so far. */
  stop(): void;
  /** Ends without. */
  abort(): void;
  onresult: ((event: SpeechRecognitionEvent) => void) | null;
  onerror: ((event: SpeechRecognitionErrorEvent) => void) | null;
  onend: (() => void) | null;
};

type Recognisers = Partial<Record<"SpeechRecognition" | "webkitSpeechRecognition", new () => SpeechRecogniser>>;

/** Null where the browser has none. */
export function createSpeechRecogniser({ singleShot }: { singleShot: boolean }): SpeechRecogniser | null {
  const { SpeechRecognition, webkitSpeechRecognition } = window as Recognisers;
  const Recogniser = SpeechRecognition ?? webkitSpeechRecognition;
  if (!Recogniser) return null;
  const recogniser = new Recogniser();
  recogniser.lang = "en-US";
  recogniser.continuous = !singleShot;
  recogniser.interimResults = !singleShot;
  return recogniser;
}
