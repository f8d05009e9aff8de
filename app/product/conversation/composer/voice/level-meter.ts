/**
 * Turns the sound of a microphone into one level per bar, reported on each animation frame. While
 * it starts, it gathers an ending for whatever it opens, and stopping runs them and reports
 * silence once more. A stream that the caller passes in stays the caller's to stop. A failed start
 * cleans up, tells onError and also rejects.
 */
type LevelMeterOptions = {
  barCount: number;
  /** Each from 0 to 1. */
  onUpdate(levels: number[]): void;
  onError(error: unknown): void;
};

/** Speech is in the lower half of what a microphone hears. */
const HEARD = 0.5;
/** How much of its last height a bar keeps. */
const INERTIA = 0.5;

/** Shows how loud it is at the microphone, low tones first. */
export function createLevelMeter({ barCount, onUpdate, onError }: LevelMeterOptions) {
  let stop: (() => void) | null = null;
  const silence = () => Array.from({ length: barCount }, () => 0);

  async function start(given?: MediaStream): Promise<void> {
    if (stop) return;
    const ends: (() => void)[] = [];
    // Clears stop before the last report, so active is already false when onUpdate gets the
    // silence; the voice input then sets its levels to null.
    const end = () => {
      stop = null;
      for (const each of ends.splice(0)) each();
      onUpdate(silence());
    };
    stop = end;
    try {
      const stream = given ?? (await navigator.mediaDevices.getUserMedia({ audio: true }));
      if (!given) ends.push(() => stopListening(stream));
      // It was stopped while the person was asked.
      if (stop !== end) return end();
      const audio = new AudioContext();
      ends.push(() => void audio.close());
      const analyser = audio.createAnalyser();
      analyser.fftSize = 1_024;
      analyser.smoothingTimeConstant = 0.6;
      audio.createMediaStreamSource(stream).connect(analyser);

      const tones = new Uint8Array(analyser.frequencyBinCount);
      let levels = silence();
      let frame = 0;
      ends.push(() => cancelAnimationFrame(frame));
      const measure = () => {
        // Asked for before onUpdate runs, so that a stop from within it cancels the frame to come.
        frame = requestAnimationFrame(measure);
        analyser.getByteFrequencyData(tones);
        // At a steady loudness of 0.8 a bar climbs from 0 to 0.4, 0.6, 0.7.
        levels = levels.map((level, bar) => level * INERTIA + loudness(tones, bar, barCount) * (1 - INERTIA));
        onUpdate(levels);
      };
      measure();
    } catch (error) {
      end();
      onError(error);
      throw error;
    }
  }

  return {
    start,
    stop: (): void => stop?.(),
    get active(): boolean {
      return stop !== null;
    },
  };
}

export function stopListening(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}

function loudness(tones: Uint8Array, bar: number, barCount: number): number {
  // With 512 tones and 28 bars, 256 tones count and each bar gets 9; the last 4 go unread. More
  // than 256 bars would leave no tone for a bar.
  const width = Math.floor((tones.length * HEARD) / barCount);
  const band = tones.subarray(bar * width, (bar + 1) * width);
  return band.reduce((sum, tone) => sum + tone, 0) / band.length / 255;
}
