import { z } from "zod";
import type { LocalRunAttachment } from "#ipc/artifacts.ts";
import { cutText } from "#shared/cut-text.ts";
import type { RunAttachmentKind } from "#shared/product/run-attachment.ts";

/** What a run made, as its row has it. `about` is the media's meta, or the title of a web artifact. */
export type ProducedRow = {
  id: string;
  kind: RunAttachmentKind;
  address: string;
  contentType: string | null;
  sizeBytes: number | null;
  about: string;
  createdAt: string;
};

const textSchema = z.string().nullable().catch(null);
const wordsSchema = textSchema.transform((text) => (text?.trim() ? text : null));
const measureSchema = z.number().min(0).nullable().catch(null);
const entriesOf = <Entry extends z.ZodType>(entry: Entry) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((entries) => entries.flatMap((given) => entry.safeParse(given).data ?? []) as z.output<Entry>[]);

/** What browser tools and agents tell of a file. Whatever of it can't be read is left out. */
const metaSchema = z.object({
  segment: wordsSchema,
  summary: wordsSchema,
  durationMs: measureSchema,
  // Any other address would be asked for by the window.
  posterUrl: z.string().startsWith("/api/artifacts/").max(1_024).nullable().catch(null),
  filename: textSchema,
  checks: entriesOf(z.object({ ok: z.boolean(), label: z.string() })),
  captions: entriesOf(z.object({ startMs: z.number(), endMs: z.number(), text: z.string() })),
  narrated: z.boolean().catch(false),
  provider: textSchema,
  model: textSchema,
  costUsd: z.number().nullable().catch(null),
  outcome: textSchema,
  renderStatus: textSchema,
  error: wordsSchema,
  renderError: wordsSchema,
});

/** All that is known of what a run made. Texts are cut to what a window takes, so that none keeps the others away. */
export function producedItem({ address, about, createdAt, ...row }: ProducedRow): LocalRunAttachment {
  const isMedia = row.kind !== "web_artifact";
  const meta = metaSchema.parse(isMedia ? JSON.parse(about) : { filename: about });
  const { segment, filename, outcome, renderStatus, error, renderError, captions, ...told } = meta;
  const failed = outcome === "failed" || renderStatus === "failed";
  return {
    ...row,
    ...told,
    url: address,
    segment: segment && cutText(segment, 2_000),
    title: filename && cutText(filename, 1_000),
    captions: captions.toSorted((one, other) => one.startMs - other.startMs),
    failed,
    error: failed ? (error ?? renderError) : null,
    createdAt: new Date(createdAt).toISOString(),
  };
}
