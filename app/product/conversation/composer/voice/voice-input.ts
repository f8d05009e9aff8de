import { inject, onScopeDispose, readonly, ref, shallowRef, watch } from "vue";
import { pageShownKey } from "#kit/page-shown.ts";
import { toast } from "#kit/toast.ts";
import { detectDeviceClass } from "../input/device-class.ts";
import type { PromptInputContext } from "../input/prompt-input-context.ts";
import { createLevelMeter, stopListening } from "./level-meter.ts";
import { createSpeechRecogniser } from "./speech-recogniser.ts";
import { createSpokenText, type SpokenText } from "./spoken-text.ts";

type VoiceInputOptions = {
  prompt: Pick<PromptInputContext, "textInput" | "setTextInput">;
  submit(): unknown;
  /** The composer is there to be written in again. */
  onEnd(): void;
};

export type VoiceInput = ReturnType<typeof useVoiceInput>;

export const BAR_COUNT = 28;
const RESTART_MS = 200;

const NO_START = "We couldn’t start voice input. Check microphone access and try again.";
const NO_SPEECH = "We couldn’t hear any speech. Try recording again.";
const NO_SERVICE = "Speech can’t be turned into text here";
const NO_SERVICE_ADVICE = "The speech recognition does not answer. Write the prompt, or use your system’s dictation.";

const note = (line: string) => console.info(`Voice input: ${line}`);

/** Turns what the person says into words of their prompt. */
export function useVoiceInput({ prompt, submit, onEnd }: VoiceInputOptions) {
  // Phones end after each sentence, and lend the microphone to one listener at a time.
  const singleShot = detectDeviceClass({ navigator, matchMedia: window.matchMedia.bind(window) }).isPhone;
  const recogniser = createSpeechRecogniser({ singleShot });
  note(`init mode=${singleShot ? "single-shot" : "continuous"} ${navigator.userAgent}`);

  /** "transcribing": the person has stopped, and the last words are still to come. */
  const phase = ref<"idle" | "recording" | "transcribing">("idle");
  /** The prompt is to be sent once they are there. */
  const submits = ref(false);
  const startedAt = ref(0);
  /** Null while nobody measures them. */
  const levels = shallowRef<readonly number[] | null>(null);
  const meter = createLevelMeter({
    barCount: BAR_COUNT,
    onUpdate(next) {
      levels.value = meter.active ? next : null;
    },
    onError: (error) => note(`no level ${error}`),
  });

  /** Changes with each recording, so that nothing late gets into the next one. */
  let current = 0;
  let spoken: SpokenText | null = null;
  let stream: MediaStream | null = null;
  let restart: ReturnType<typeof setTimeout> | undefined;
  /** The recogniser is at work for this recording. */
  let isListening = false;

  function release(): void {
    current++;
    clearTimeout(restart);
    meter.stop();
    if (stream) stopListening(stream);
    stream = null;
    spoken = null;
    isListening = false;
    phase.value = "idle";
    submits.value = false;
  }

  /** The last words are there. */
  function settle(): void {
    const isWanted = submits.value;
    const isEmpty = spoken?.isEmpty() ?? true;
    const hasListened = stream !== null || singleShot;
    release();
    if (isEmpty && hasListened) toast.error(NO_SPEECH);
    onEnd();
    if (isWanted && !isEmpty) submit();
  }

  function fail(message: string, description?: string): void {
    release();
    toast.error(message, { description });
    onEnd();
  }

  async function start(): Promise<void> {
    if (!recogniser || phase.value !== "idle") return;
    release();
    const recording = current;
    phase.value = "recording";
    startedAt.value = Date.now();
    spoken = createSpokenText({ before: prompt.textInput.value, write: prompt.setTextInput });
    try {
      // First: the recogniser itself asks nobody, and would hear silence until the person has agreed.
      const asked = singleShot ? null : await navigator.mediaDevices.getUserMedia({ audio: true });
      if (recording !== current) {
        if (asked) stopListening(asked);
        return;
      }
      stream = asked;
      startedAt.value = Date.now();
      listen();
      note("start");
    } catch (error) {
      if (recording !== current) return;
      note(`browser voice start failed ${error}`);
      return fail(NO_START);
    }
    if (stream) await meter.start(stream).catch(() => {}); // without it the bars say only that it listens
  }

  function listen(): void {
    const [track] = stream?.getAudioTracks() ?? [];
    if (track) recogniser!.start(track);
    else recogniser!.start();
    isListening = true;
  }

  function goOn(): void {
    try {
      spoken?.goOn();
      listen();
    } catch (error) {
      note(`restart failed ${error}`);
      settle();
    }
  }

  if (recogniser) {
    recogniser.onresult = ({ results }) => {
      const heard = Array.from(results, (result) => ({ text: result[0]?.transcript ?? "", isFinal: result.isFinal }));
      console.debug(heard.map(({ text, isFinal }) => `${isFinal ? "final" : "interim"}: ${text}`).join("\n"));
      spoken?.hear(heard.map(({ text }) => text));
    };
    recogniser.onerror = ({ error }) => {
      console.info("Speech recognition error:", error);
      note(`error=${error}`);
      // After a silence it only has to start again.
      if (phase.value === "idle" || error === "no-speech") return;
      // Something else has begun to listen. What was said until then stays.
      if (error === "aborted") phase.value = "transcribing";
      else if (error === "not-allowed" || error === "audio-capture") fail(NO_START);
      else fail(NO_SERVICE, NO_SERVICE_ADVICE);
    };
    recogniser.onend = () => {
      if (!isListening) return;
      isListening = false;
      const goesOn = phase.value === "recording" && !singleShot;
      note(`end restart=${goesOn} submit=${submits.value}`);
      if (goesOn) restart = setTimeout(goOn, RESTART_MS);
      else settle();
    };
  }

  /** Stops listening. The words stay in the prompt, which is sent with them if wanted. */
  function stop({ submit: isWanted = false } = {}): void {
    if (phase.value !== "recording") return;
    submits.value = isWanted;
    phase.value = "transcribing";
    meter.stop();
    if (isListening) recogniser!.stop();
    // It was about to start again, or still waits for the person to let it listen.
    else settle();
  }

  function cancel(): void {
    if (phase.value === "idle") return;
    release();
    recogniser?.abort();
    onEnd();
  }

  const shown = inject(pageShownKey, null);
  // Nobody is listened to by a page that is out of sight.
  watch(
    () => shown?.value ?? true,
    (isShown) => !isShown && stop(),
  );
  onScopeDispose(() => {
    release();
    recogniser?.abort();
  });

  return {
    /** The browser has what it takes. */
    isSupported: recogniser !== null,
    phase: readonly(phase),
    submits: readonly(submits),
    startedAt: readonly(startedAt),
    levels,
    start,
    stop,
    cancel,
  };
}
