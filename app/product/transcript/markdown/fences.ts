/** A line that opens or closes a fenced block. */
export type FenceMarker = {
  /** Counted from 0. */
  line: number;
  indent: string;
  /** The length of the run of backticks. */
  ticks: number;
  info: string;
  /** What has an info text can only open a block; a bare line can do both. */
  isOpener: boolean;
  /** Right behind text and before a gap, where a block ends rather than begins. */
  seemsToClose?: boolean;
};

export type FencePair = { open: FenceMarker; close: FenceMarker };

const FENCE_LINE = /^([ \t]*)(`{3,})([^`]*)$/;
/** Blocks in which agents show markdown, with fences of its own. */
const HOLDS_FENCES = /^(?:md|mdx|markdown)\b/i;
/** Looking back over many fences must not hold up the page. */
const MOST_STEPS = 5_000;

/** Gives fences that hold other fences more backticks than those, which agents forget. */
export function balanceCodeFences(text: string): string {
  if (!text.includes("```")) return text;
  const lines = text.split("\n");
  const isGap = (line: string | undefined) => !line?.trim();
  const markers = lines.flatMap((line, index) => {
    const marker = fenceMarker(line, index);
    return marker ? { ...marker, seemsToClose: !isGap(lines[index - 1]) && isGap(lines[index + 1]) } : [];
  });
  const pairs = pairCodeFences(markers) ?? pairNearest(markers, lines.length);
  for (const { open, close, depth } of withDepths(pairs)) {
    const need = 3 + depth;
    if (need <= open.ticks && need <= close.ticks) continue;
    const run = "`".repeat(need);
    lines[open.line] = open.indent + run + open.info;
    if (close.line < lines.length) lines[close.line] = close.indent + run;
  }
  return lines.join("\n");
}

function fenceMarker(text: string, line: number): FenceMarker | null {
  const [, indent = "", run = "", info = ""] = FENCE_LINE.exec(text) ?? [];
  return run ? { line, indent, ticks: run.length, info, isOpener: info.trim() !== "" } : null;
}

/** The first way in which every marker has its partner, or null. */
export function pairCodeFences(markers: readonly FenceMarker[]): FencePair[] | null {
  const open: FenceMarker[] = [];
  const pairs: FencePair[] = [];
  let steps = 0;

  function pairFrom(index: number): boolean {
    if (++steps > MOST_STEPS) return false;
    const marker = markers[index];
    if (!marker) return open.length === 0;
    const around = open.at(-1);
    if (marker.isOpener || !around) return opens(marker, index);
    if (!mayHoldFences(around)) return closes(marker, around, index);
    return marker.seemsToClose
      ? closes(marker, around, index) || opens(marker, index)
      : opens(marker, index) || closes(marker, around, index);
  }

  function opens(marker: FenceMarker, index: number): boolean {
    open.push(marker);
    if (pairFrom(index + 1)) return true;
    open.pop();
    return false;
  }

  function closes(marker: FenceMarker, around: FenceMarker, index: number): boolean {
    open.pop();
    pairs.push({ open: around, close: marker });
    if (pairFrom(index + 1)) return true;
    pairs.pop();
    open.push(around);
    return false;
  }

  return pairFrom(0) ? pairs : null;
}

const mayHoldFences = ({ isOpener, info }: FenceMarker) => isOpener && HOLDS_FENCES.test(info.trim());

/**
 * Pairs each bare line with the block that is open there. A block that holds fences and is still being written closes
 * after the text, so that it has its backticks from the start.
 */
function pairNearest(markers: readonly FenceMarker[], end: number): FencePair[] {
  const open: FenceMarker[] = [];
  const pairs: FencePair[] = [];
  for (const marker of markers) {
    const around = marker.isOpener ? undefined : open.pop();
    if (around) pairs.push({ open: around, close: marker });
    else open.push(marker);
  }
  const unended = open.filter(mayHoldFences).map((opener, index) => ({
    open: opener,
    close: { line: end + open.length - index, indent: "", ticks: opener.ticks, info: "", isOpener: false },
  }));
  return [...pairs, ...unended];
}

/** Each pair with how deep the fences inside it are nested. */
function withDepths(pairs: readonly FencePair[]): (FencePair & { depth: number })[] {
  const measured = pairs.map((pair) => ({ ...pair, depth: 0 })).sort((one, other) => one.open.line - other.open.line);
  const around: typeof measured = [];
  for (const pair of measured) {
    while (around.length > 0 && around.at(-1)!.close.line < pair.open.line) around.pop();
    around.push(pair);
    // Those further out are deep enough already once one of them is.
    for (let index = around.length - 2, depth = 1; index >= 0 && around[index]!.depth < depth; index--, depth++) {
      around[index]!.depth = depth;
    }
  }
  return measured;
}
