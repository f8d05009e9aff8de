/**
 * Reads and writes WAV files and cuts the silence from their ends. `parseWav` walks the chunks of
 * a file to find the format and the samples, `trimSilence` narrows those samples to what is heard,
 * and `buildWav` puts a plain header before them again. Durations are worked out from the byte
 * count and the format, not taken from the file. Parsed and trimmed samples are views into the
 * buffer passed in, so changing that buffer changes them too.
 */
export type PcmFormat = { sampleRate: number; channels: number; bitsPerSample: number };
export type Wav = { format: PcmFormat; pcm: Buffer; durationMs: number };

/** What all spoken audio is made of. */
export const PCM_FORMAT: PcmFormat = { sampleRate: 24_000, channels: 1, bitsPerSample: 16 };

/**
 * 12 bytes of RIFF and WAVE, 24 of the "fmt " chunk and 8 that open the "data" chunk.
 */
const HEADER_BYTES = 44;
const PCM = 1;
/** Says that the kind of samples stands further on; services use it for plain ones. */
const EXTENSIBLE = 65_534;

/** A frame whose loudest sample is below this counts as silence. */
const SILENCE_FLOOR = 900;
/**
 * Kept before the first loud frame so that a soft onset is not clipped; at 24,000 Hz this is 960
 * frames.
 */
const TRIM_LEAD_MARGIN_MS = 40;
const TRIM_TAIL_MARGIN_MS = 90;

/**
 * Bytes of one sample for every channel: 2 for 16-bit mono, 4 for 16-bit stereo.
 */
const frameBytes = ({ bitsPerSample, channels }: PcmFormat) => (bitsPerSample / 8) * channels;

/** Reads a WAV file, also one whose header was written before its length was known. */
export function parseWav(bytes: Buffer): Wav {
  const isWav = bytes.length >= 12 && chunkId(bytes, 0) === "RIFF" && chunkId(bytes, 8) === "WAVE";
  if (!isWav) throw new Error("not a RIFF/WAVE buffer");
  let format: PcmFormat | undefined;
  let pcm: Buffer | undefined;
  for (let at = 12; at + 8 <= bytes.length; ) {
    const size = bytes.readUInt32LE(at + 4);
    const body = at + 8;
    const end = body + size;
    if (chunkId(bytes, at) === "fmt " && size >= 16 && body + 16 <= bytes.length) format = readFormat(bytes, body);
    if (chunkId(bytes, at) === "data") {
      // A size of 0 or one past the end means the length was never filled in, so the samples run
      // to the end of the buffer. The loop must stop then, or it would read samples as chunk
      // headers.
      const isOpen = size === 0 || end > bytes.length;
      pcm = bytes.subarray(body, isOpen ? bytes.length : end);
      if (isOpen) break;
    }
    // Chunks start at even offsets: one of size 3 is followed by a padding byte.
    at = end + (size % 2);
  }
  if (!format || !pcm) throw new Error("WAV missing fmt or data chunk");
  // A zero here would make the duration a division by zero.
  if (!format.sampleRate || !format.channels || !format.bitsPerSample) throw new Error("WAV header is degenerate");
  return wavOf(format, pcm);
}

/** A WAV file of these samples. */
export function buildWav(format: PcmFormat, pcm: Uint8Array): Buffer {
  const header = Buffer.alloc(HEADER_BYTES);
  header.write("RIFF", 0);
  // The RIFF size leaves out its own first 8 bytes: 36 plus the samples.
  header.writeUInt32LE(HEADER_BYTES - 8 + pcm.length, 4);
  header.write("WAVEfmt ", 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(PCM, 20);
  header.writeUInt16LE(format.channels, 22);
  header.writeUInt32LE(format.sampleRate, 24);
  header.writeUInt32LE(format.sampleRate * frameBytes(format), 28);
  header.writeUInt16LE(frameBytes(format), 32);
  header.writeUInt16LE(format.bitsPerSample, 34);
  header.write("data", 36);
  header.writeUInt32LE(pcm.length, 40);
  return Buffer.concat([header, pcm]);
}

/** Takes the silence off both ends. What was said in the rest begins `leadTrimmedMs` earlier than before. */
export function trimSilence(wav: Wav): Wav & { leadTrimmedMs: number } {
  const { format, pcm } = wav;
  const size = frameBytes(format);
  const frames = Math.floor(pcm.length / size);
  // One loud sample in any channel makes the whole frame loud.
  const isLoud = (frame: number) => {
    for (let at = frame * size; at < (frame + 1) * size; at += 2)
      if (Math.abs(pcm.readInt16LE(at)) >= SILENCE_FLOOR) return true;
    return false;
  };
  let first = 0;
  // Samples of another width can't be read as 16-bit integers, so such audio is returned
  // untrimmed, as is audio that is empty or silent throughout.
  if (format.bitsPerSample === 16) while (first < frames && !isLoud(first)) first++;
  if (format.bitsPerSample !== 16 || first === frames) return { ...wav, leadTrimmedMs: 0 };
  let last = frames - 1;
  while (last > first && !isLoud(last)) last--;
  const framesIn = (ms: number) => Math.round((ms * format.sampleRate) / 1_000);
  const start = Math.max(0, first - framesIn(TRIM_LEAD_MARGIN_MS));
  const end = Math.min(frames, last + 1 + framesIn(TRIM_TAIL_MARGIN_MS));
  // Taken from the frame where the cut really falls, so it is 0 when the margin reaches back to
  // the start.
  const leadTrimmedMs = Math.round((start * 1_000) / format.sampleRate);
  return { ...wavOf(format, pcm.subarray(start * size, end * size)), leadTrimmedMs };
}

function wavOf(format: PcmFormat, pcm: Buffer): Wav {
  const durationMs = Math.round(((pcm.length / frameBytes(format)) * 1_000) / format.sampleRate);
  return { format, pcm, durationMs };
}

function readFormat(bytes: Buffer, body: number): PcmFormat {
  const codec = bytes.readUInt16LE(body);
  if (codec !== PCM && codec !== EXTENSIBLE) throw new Error(`unsupported WAV codec ${codec}`);
  return {
    channels: bytes.readUInt16LE(body + 2),
    sampleRate: bytes.readUInt32LE(body + 4),
    bitsPerSample: bytes.readUInt16LE(body + 14),
  };
}

/**
 * Latin-1 gives one character for each byte, so any bytes can be compared with a chunk name.
 */
const chunkId = (bytes: Buffer, at: number) => bytes.toString("latin1", at, at + 4);
