/** An encoded picture of a video, `at` milliseconds after its beginning. */
export type VideoFrame = { at: number; isKey: boolean; data: Uint8Array };

const CLUSTER = [0x1f, 0x43, 0xb6, 0x75];
const UINT_BYTES = 6;

/** Puts VP8 pictures into a WebM file in which a player can jump. The first of them must be a key frame. */
export function toWebm(
  frames: readonly VideoFrame[],
  { width, height, durationMs }: { width: number; height: number; durationMs: number },
): Buffer {
  const clusters = clustersOf(frames);
  const info = element(
    [0x15, 0x49, 0xa9, 0x66],
    [
      element([0x2a, 0xd7, 0xb1], [uint(1_000_000)]), // One tick is a millisecond.
      element([0x44, 0x89], [float(durationMs)]),
      element([0x4d, 0x80], [Buffer.from("Tarnwick")]),
      element([0x57, 0x41], [Buffer.from("Tarnwick")]),
    ],
  );
  const size = [element([0xb0], [uint(width)]), element([0xba], [uint(height)])];
  const track = [
    element([0xd7], [uint(1)]),
    element([0x73, 0xc5], [uint(1)]),
    element([0x83], [uint(1)]),
    element([0x86], [Buffer.from("V_VP8")]),
    element([0xe0], size),
  ];
  const head = Buffer.concat([info, element([0x16, 0x54, 0xae, 0x6b], [element([0xae], track)])]);
  // Every number in the index has the same width, so its own length is known before its positions are.
  const index = (start: number) => {
    let position = start;
    const points = clusters.map(({ at, bytes }) => {
      const place = [element([0xf7], [uint(1)]), element([0xf1], [uint(position)])];
      position += bytes.length;
      return element([0xbb], [element([0xb3], [uint(at)]), element([0xb7], place)]);
    });
    return element([0x1c, 0x53, 0xbb, 0x6b], points);
  };
  const cues = index(head.length + index(0).length);
  return Buffer.concat([
    HEADER,
    element([0x18, 0x53, 0x80, 0x67], [head, cues, ...clusters.map(({ bytes }) => bytes)]),
  ]);
}

/** Each key frame begins a part of its own. */
function clustersOf(frames: readonly VideoFrame[]): { at: number; bytes: Buffer }[] {
  const groups: VideoFrame[][] = [];
  for (const frame of frames) {
    if (frame.isKey) groups.push([]);
    groups.at(-1)!.push(frame);
  }
  return groups.map((group) => {
    const { at } = group[0]!;
    const blocks = group.map((frame) => {
      const head = Buffer.from([0x81, 0, 0, frame.isKey ? 0x80 : 0]);
      head.writeInt16BE(frame.at - at, 1);
      return element([0xa3], [head, frame.data]);
    });
    return { at, bytes: element(CLUSTER, [element([0xe7], [uint(at)]), ...blocks]) };
  });
}

const HEADER = element(
  [0x1a, 0x45, 0xdf, 0xa3],
  [
    element([0x42, 0x86], [uint(1)]),
    element([0x42, 0xf7], [uint(1)]),
    element([0x42, 0xf2], [uint(4)]),
    element([0x42, 0xf3], [uint(8)]),
    element([0x42, 0x82], [Buffer.from("webm")]),
    element([0x42, 0x87], [uint(2)]),
    element([0x42, 0x85], [uint(2)]),
  ],
);

function element(id: number[], content: readonly Uint8Array[]): Buffer {
  const body = Buffer.concat(content);
  const size = Buffer.alloc(8);
  size.writeUIntBE(body.length, 2, UINT_BYTES);
  size[0] = 0x01;
  return Buffer.concat([Buffer.from(id), size, body]);
}

function uint(value: number): Buffer {
  const bytes = Buffer.alloc(UINT_BYTES);
  bytes.writeUIntBE(Math.round(value), 0, UINT_BYTES);
  return bytes;
}

function float(value: number): Buffer {
  const bytes = Buffer.alloc(8);
  bytes.writeDoubleBE(value);
  return bytes;
}
