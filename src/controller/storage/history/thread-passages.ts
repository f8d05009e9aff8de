import { MAX_PASSAGES, type PassageSearch, type ThreadPassage } from "#ipc/threads.ts";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { plainTextPreview } from "#shared/plain-preview.ts";
import type { Database } from "../database.ts";
import { IS_TALK } from "../run-context.ts";

const MAX_WORDS = 12;
/** A shorter word is looked for as it is: as a beginning it would stand for too many others. */
const SHORTEST_BEGINNING = 4;
/** Entries that are looked at in one go, and in one search: a word that stands everywhere is soon found often enough. */
const SLICE_ENTRIES = 1_000;
const MOST_ENTRIES = 20_000;
const PASSAGE_TOKENS = 32;
const PASSAGE_CHARS = 200;
const LEAD_CHARS = 70;
/** What was looked for stands between these two in a passage. */
const [BEGIN, END] = ["\u0002", "\u0003"];

/** What the person and the agent said to each other, without files, calls and their results. */
const IS_SAID = "substr(entry_key, 1, instr(entry_key, ':') - 1) IN ('prompt', 'text', 'answer', 'user', 'final')";

type Found = { place: number; threadId: string; runId: string; entryKey: string; isWanted: number };

/** Finds the threads in which all these words were said at once, the latest first, each with one such passage. */
export async function findThreadPassages(
  { sqlite }: Database,
  { search, projectId, showArchived = false }: PassageSearch,
): Promise<ThreadPassage[]> {
  const words = search.match(/[\p{L}\p{M}\p{N}]+/gu)?.slice(0, MAX_WORDS);
  if (!words) return [];
  const match = words.map((word) => `"${word}"${word.length < SHORTEST_BEGINNING ? "" : "*"}`).join(" ");
  // Numbers arrive as fractions, and the index takes only whole ones to find a row.
  const slice = sqlite.prepare(
    `SELECT place, entry.thread_id AS threadId, run_id AS runId, entry_key AS entryKey,
       ${IS_SAID}
       AND EXISTS (SELECT 1 FROM threads WHERE id = entry.thread_id AND agent_slug IS NULL
         AND project_id = ifnull(:projectId, project_id)
         AND (:showArchived OR archived_at IS NULL))
       AND EXISTS (SELECT 1 FROM runs WHERE id = run_id AND ${IS_TALK}) AS isWanted
     FROM (SELECT rowid AS place FROM thread_history_fts
       WHERE thread_history_fts MATCH :match AND rowid < CAST(:before AS INTEGER) ORDER BY rowid DESC LIMIT ${SLICE_ENTRIES})
     JOIN thread_history_entries entry ON entry.rowid = place ORDER BY place DESC`,
  );
  const passage = sqlite.prepare(
    `SELECT snippet(thread_history_fts, 0, '${BEGIN}', '${END}', '…', ${PASSAGE_TOKENS}) AS text
     FROM thread_history_fts WHERE thread_history_fts MATCH ? AND rowid = CAST(? AS INTEGER)`,
  );

  const found = new Map<string, ThreadPassage>();
  const slices = new TimeSlices();
  let before = Number.MAX_SAFE_INTEGER;
  for (let looked = 0; looked < MOST_ENTRIES; looked += SLICE_ENTRIES) {
    const entries = slice.all({
      match,
      before,
      projectId: projectId ?? null,
      showArchived: Number(showArchived),
    }) as Found[];
    for (const { place, threadId, runId, entryKey, isWanted } of entries) {
      if (!isWanted || found.has(threadId)) continue;
      await slices.pause();
      // Meanwhile it may have been written anew, with other words.
      const text = passage.get(match, place)?.["text"] as string | undefined;
      if (text === undefined) continue;
      found.set(threadId, {
        threadId,
        runId,
        isPrompt: entryKey.startsWith("prompt:"),
        passage: pieces(plainTextPreview(fromNearby(text), PASSAGE_CHARS)),
      });
      if (found.size === MAX_PASSAGES) return [...found.values()];
    }
    if (entries.length < SLICE_ENTRIES) break;
    before = entries.at(-1)!.place;
    await slices.pause();
  }
  return [...found.values()];
}

/** The text from shortly before the first words found, which would else be cut off with its end. */
function fromNearby(text: string): string {
  const at = text.indexOf(BEGIN);
  const lead = [...text.slice(0, at)];
  if (lead.length <= LEAD_CHARS) return text;
  return `…${lead
    .slice(-LEAD_CHARS)
    .join("")
    .replace(/^\S*\s/, "")}${text.slice(at)}`;
}

function pieces(text: string): ThreadPassage["passage"] {
  return text
    .split(new RegExp(`(${BEGIN}[^${END}]*)${END}?`))
    .filter(Boolean)
    .map((piece) => ({ text: piece.replace(BEGIN, ""), isFound: piece.startsWith(BEGIN) }));
}
