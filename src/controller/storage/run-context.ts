import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import type { WithInstantsAsText } from "#shared/product/instants.ts";
import type { RunContextManifest, RunContextView } from "#shared/product/run-context.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { parseWakeupNotice, wakeupTitle } from "#shared/wakeups/wakeup-notice.ts";
import type { Database } from "./database.ts";
import { CONCURRENT_ASIDE_BOT_SLUGS } from "./runs/run-kinds.ts";

/** The bots of side conversations, which are handed a context of their own. */
export const ASIDE_BOT_SLUGS = [...CONCURRENT_ASIDE_BOT_SLUGS, "sandbox-side-agent", "db-browser-ask"] as const;
/** Whether a row of `runs` belongs to the thread's own conversation. */
export const IS_TALK = `parent_run_id IS NULL AND ifnull(bot_slug, '') NOT IN (${ASIDE_BOT_SLUGS.map((slug) => `'${slug}'`).join(", ")})`;

const CONTEXT_MANIFEST_VERSION = 1;
const PREVIEW_CHARS = 140;

type View = WithInstantsAsText<RunContextView>;

/** What an engine or the history fold noted about a run's context, without the note itself. */
type Receipt = {
  id: string;
  kind: "contextManifest" | "compactionSummary";
  runId: string;
  runPrompt: string;
  runStartedAt: string;
};

const contextPieceSchema = z.looseObject({ runId: z.string().optional() });

/** A manifest as a run's engine reported it. Only what is used here is checked: the view has a schema of its own. */
const storedManifestSchema = z.looseObject({
  version: z.literal(CONTEXT_MANIFEST_VERSION),
  estimatedTokens: z.looseObject({}),
  systemPromptBlocks: z.array(z.unknown()),
  entries: z.array(contextPieceSchema),
  compaction: z
    .looseObject({ folded: z.array(contextPieceSchema) })
    .nullable()
    .default(null),
});

const summarySchema = z.object({ text: z.string().min(1), tailStartRunId: z.string().nullable().catch(null) });

const amount = z.number().nullable().catch(null);
/** A provider that leaves these out may say 0 instead. */
const amountIfAny = amount.transform((value) => value || null);
const resultSchema = z.object({
  usage: z.object({ inputTokens: amount, cacheRead: amount }),
  contextTokens: amountIfAny,
  firstRequestTokens: amountIfAny,
});

/** What the thread's latest run with a manifest was handed, and the thread's rolling summaries. */
export function localRunContext(database: Database, threadId: string): View {
  if (!database.sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(threadId))
    throw new Error("Thread not found.");
  const candidates = candidateRuns(database, threadId);
  const prompts = new Map(candidates.map(({ id, prompt }) => [id, prompt]));

  const receipts = Map.groupBy(receiptsOf(database, threadId), ({ kind }) => kind);
  const lineage = lineageOf(database, receipts.get("compactionSummary") ?? [], prompts);
  // Of several manifests of a run the last one stays.
  const manifests = new Map(receipts.get("contextManifest")?.map(({ runId, id }) => [runId, id]));
  const run = candidates.find(({ id }) => manifests.has(id));
  if (!run) return { run: null, manifest: null, providerUsage: null, lineage };
  return {
    run,
    manifest: parseRunContextManifest(payloadOf(database, manifests.get(run.id)!), prompts),
    providerUsage: providerUsageOf(database, run.id),
    lineage,
  };
}

/** The runs of the thread's own conversation, the latest first. */
function candidateRuns({ sqlite }: Database, threadId: string): NonNullable<View["run"]>[] {
  return sqlite
    .prepare(
      `SELECT id, prompt, coalesce(started_at, submitted_at) AS startedAt,
         iif(status = 'running', 'streaming', status) AS status, ifnull(model, '') AS model
       FROM runs
       WHERE thread_id = ? AND ${IS_TALK}
       ORDER BY startedAt DESC, id DESC`,
    )
    .all(threadId) as NonNullable<View["run"]>[];
}

/** The thread's receipts about contexts, in the order in which they came. What they hold can be large and is read by itself. */
function receiptsOf({ sqlite }: Database, threadId: string): Receipt[] {
  return sqlite
    .prepare(
      `SELECT usage_receipts.id, write_json ->> '$.payload.kind' AS kind, run_id AS runId, prompt AS runPrompt,
         coalesce(started_at, submitted_at) AS runStartedAt
       FROM usage_receipts JOIN runs ON runs.id = run_id
       WHERE run_id IN (SELECT id FROM runs WHERE thread_id = ?) AND write_json ->> '$.kind' = 'direct'
         AND kind IN ('contextManifest', 'compactionSummary')
       ORDER BY created_at, usage_receipts.rowid`,
    )
    .all(threadId) as Receipt[];
}

function payloadOf({ sqlite }: Database, receiptId: string): unknown {
  const row = sqlite
    .prepare("SELECT write_json -> '$.payload.payload' AS payload FROM usage_receipts WHERE id = ?")
    .get(receiptId);
  return JSON.parse((row?.["payload"] as string | null | undefined) ?? "null");
}

/** The stored manifest with the prompts that its pieces came from, or null when it has another form. */
function parseRunContextManifest(value: unknown, prompts: ReadonlyMap<string, string>): RunContextManifest | null {
  const manifest = storedManifestSchema.safeParse(value).data;
  if (!manifest) return null;
  const withPreview = (piece: z.infer<typeof contextPieceSchema>) => ({
    ...piece,
    promptPreview: previewOf(piece.runId, prompts),
  });
  const { entries, compaction } = manifest;
  return {
    ...manifest,
    entries: entries.map(withPreview),
    compaction: compaction && { ...compaction, folded: compaction.folded.map(withPreview) },
  } as unknown as RunContextManifest;
}

/** What the provider counted, as the run's result has it. */
function providerUsageOf({ sqlite }: Database, runId: string): View["providerUsage"] {
  const done = sqlite
    .prepare(
      `SELECT event_json -> '$.data.result' AS result FROM run_events
       WHERE run_id = ? AND event_json ->> '$.kind' = 'done' ORDER BY seq DESC LIMIT 1`,
    )
    .get(runId);
  const result = resultSchema.safeParse(JSON.parse((done?.["result"] as string | null | undefined) ?? "null")).data;
  if (!result) return null;
  const { usage, contextTokens, firstRequestTokens } = result;
  return { firstRequestTokens, contextTokens, inputTokens: usage.inputTokens, cacheRead: usage.cacheRead };
}

/** The thread's summaries, those of the earliest run first. */
function lineageOf(
  database: Database,
  receipts: readonly Receipt[],
  prompts: ReadonlyMap<string, string>,
): View["lineage"] {
  const countByRun = new Map<string, number>();
  const summaries = receipts.flatMap(({ id, runId, runPrompt, runStartedAt }) => {
    const summary = summarySchema.safeParse(payloadOf(database, id)).data;
    if (!summary) return [];
    const ordinal = countByRun.get(runId) ?? 0;
    countByRun.set(runId, ordinal + 1);
    const { text, tailStartRunId } = summary;
    return {
      runId,
      runPrompt: preview(runPrompt),
      runStartedAt,
      ordinal,
      anchorRunId: tailStartRunId,
      anchorPrompt: previewOf(tailStartRunId, prompts),
      tokens: estimateTokens(text),
      relayed: true,
      text,
    };
  });
  return summaries.sort((a, b) => Date.parse(a.runStartedAt) - Date.parse(b.runStartedAt) || a.ordinal - b.ordinal);
}

function previewOf(runId: string | null | undefined, prompts: ReadonlyMap<string, string>): string | null {
  const prompt = prompts.get(runId ?? "");
  return prompt === undefined ? null : preview(prompt);
}

function preview(prompt: string): string {
  const notice = parseWakeupNotice(prompt);
  const line = (notice ? wakeupTitle(notice) : prompt).replace(/\s+/g, " ").trim();
  return line.length > PREVIEW_CHARS ? `${cutText(line, PREVIEW_CHARS - 1)}…` : line;
}
