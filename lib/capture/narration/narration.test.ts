/*
 * Checks the narration helpers with small inputs whose results can be worked out by hand. The
 * audio cases build WAV bytes in memory, read them back with `parseWav` and trim them, then carry
 * the trimmed lead over to the word times. The text cases cover voice directions, clause
 * separators and the times estimated when no alignment fits.
 */
import { expect, test } from "vitest";
import { splitClauses, stripAudioTags } from "./script-text.ts";
import { shiftAlignment, spokenWords } from "./spoken-words.ts";
import { buildWav, PCM_FORMAT, parseWav, trimSilence } from "./wav.ts";

/** Three seconds that are heard between these two. */
function heard(from: number, to: number, loudness = 2_000): Buffer {
  const pcm = Buffer.alloc(2 * 3 * PCM_FORMAT.sampleRate);
  // The samples are negative, so loudness has to be judged by magnitude and not by sign.
  for (let at = from * PCM_FORMAT.sampleRate; at < to * PCM_FORMAT.sampleRate; at++)
    pcm.writeInt16LE(-loudness, at * 2);
  return buildWav(PCM_FORMAT, pcm);
}

test("a clip keeps a breath around what is heard, and its words move with it", () => {
  const { durationMs, leadTrimmedMs } = trimSilence(parseWav(heard(0.5, 2)));
  // Sound fills frames 12,000 to 47,999. With margins of 960 and 2,160 frames, 11,040 up to 50,160
  // is kept: 39,120 frames, or 1,630 ms, after a cut of 460 ms.
  expect([durationMs, leadTrimmedMs]).toEqual([1_630, 460]);
  const alignment = { characters: ["A"], startsSec: [0.75], endsSec: [0.8] };
  expect(spokenWords("A", durationMs, shiftAlignment(alignment, leadTrimmedMs / 1_000))).toEqual([
    { text: "A", ms: 290 },
  ]);
  // One below the floor of 900, so no frame is loud and the clip comes back whole.
  expect(trimSilence(parseWav(heard(0.5, 2, 899)))).toMatchObject({ durationMs: 3_000, leadTrimmedMs: 0 });
});

test("reads WAV files as other programs write them", () => {
  const wav = buildWav(PCM_FORMAT, Buffer.from([1, 0, 2, 0]));
  // Offset 20 holds the codec, 22 the channel count and 40 the low half of the data size.
  const changed = (at: number, value: number) => {
    const copy = Buffer.from(wav);
    copy.writeUInt16LE(value, at);
    return copy;
  };
  // A chunk of odd size 3, followed by the padding byte that the parser must step over to find
  // "data".
  const note = Buffer.from("note\x03\0\0\0abc\0", "latin1");
  const pcm = (bytes: Buffer) => parseWav(bytes).pcm.toString("hex");
  expect(pcm(changed(20, 65_534))).toBe("01000200");
  // Its length was not known yet when the file was begun.
  expect(pcm(changed(40, 0))).toBe("01000200");
  expect(pcm(Buffer.concat([wav.subarray(0, 36), note, wav.subarray(36)]))).toBe("01000200");
  expect(() => parseWav(changed(20, 3))).toThrow("unsupported WAV codec 3");
  expect(() => parseWav(changed(22, 0))).toThrow("WAV header is degenerate");
  expect(() => parseWav(wav.subarray(0, 36))).toThrow("WAV missing fmt or data chunk");
  expect(() => parseWav(Buffer.from("ID3"))).toThrow("not a RIFF/WAVE buffer");
});

test("directions and separators are not spoken", () => {
  expect(stripAudioTags("[whispers] Hold on.")).toBe("Hold on.");
  // A direction starts with a letter, so bracketed numbers stay.
  expect(stripAudioTags("Page [2]  of [3]")).toBe("Page [2] of [3]");
  expect(splitClauses("First | then second")).toMatchObject({ text: "First then second", starts: [0, 6] });
  expect(splitClauses("Done |")).toMatchObject({ text: "Done |", starts: [0] });
});

test.each([
  [
    "by the letters that are spoken",
    "[sighs] Go now",
    [
      ["Go", 0],
      ["now", 500],
    ],
  ],
  [
    "and not for a dash",
    "Hello, – you",
    [
      ["Hello,", 0],
      ["you", 750],
    ],
  ],
])("times are estimated %s", (_, text, words) => {
  // One entry short of the text, so the alignment is refused; its zeros would otherwise put both
  // words at 0.
  const tooShort = { characters: [...text].slice(1), startsSec: [...text].slice(1).map(() => 0), endsSec: [] };
  for (const alignment of [undefined, tooShort])
    expect(spokenWords(text, 1_000, alignment)).toEqual(words.map(([word, ms]) => ({ text: word, ms })));
});
