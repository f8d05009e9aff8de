import { z } from "zod";
import { cutText } from "./cut-text.ts";

export const MAX_FORUM_MEDIA_BYTES = 50 * 1_024 * 1_024;

/** What a forum post can have attached. */
export const FORUM_MEDIA_TYPES = [
  "image/png",
  "image/jpeg",
  "image/gif",
  "image/webp",
  "video/mp4",
  "video/webm",
  "application/pdf",
  "text/plain",
  "text/csv",
  "application/json",
  "text/html",
] as const;
/** The same for a file chooser. */
export const FORUM_MEDIA_ACCEPT = FORUM_MEDIA_TYPES.join(",");

const FORUM_MEDIA_KINDS = ["image", "video", "pdf", "artifact", "file"] as const;
export type ForumMediaKind = (typeof FORUM_MEDIA_KINDS)[number];

/** How a post shows a file of this media type. */
export function forumMediaKind(mediaType: string): ForumMediaKind {
  if (mediaType.startsWith("image/")) return "image";
  if (mediaType.startsWith("video/")) return "video";
  if (mediaType === "application/pdf") return "pdf";
  return mediaType === "text/html" ? "artifact" : "file";
}

const BLANK_CONTROL_OR_BACKSLASH = /[\u0000-\u0020\\]/;
const APP_MEDIA_PATH = /^\/(?:api\/forum\/attachments|api\/artifacts|a)\/[0-9a-f-]{36}(?:[?#]\S*)?$/i;

/** The address to load a post's medium from, or null when a post must not make a window load it. */
export function safeForumMediaUrl(raw: string): string | null {
  if (BLANK_CONTROL_OR_BACKSLASH.test(raw) || raw.startsWith("//")) return null;
  if (APP_MEDIA_PATH.test(raw)) return raw;
  if (!URL.canParse(raw)) return null;
  const url = new URL(raw);
  return url.protocol === "https:" && !url.username && !url.password ? url.href : null;
}

const embedSchema = z.object({
  url: z.string(),
  /** An "attachment" shows what its file turns out to be. */
  kind: z.enum([...FORUM_MEDIA_KINDS, "attachment"]),
  title: z.string().catch("Attachment"),
});
/** A medium in a post. */
export type ForumEmbed = z.infer<typeof embedSchema>;

/** The embed that a value describes, or null when it describes none that is safe to show. */
export function parseForumEmbed(value: unknown): ForumEmbed | null {
  const embed = embedSchema.safeParse(value).data;
  const url = embed && safeForumMediaUrl(embed.url);
  return url ? { url, kind: embed.kind, title: cutText(embed.title, 200) } : null;
}

/** The Markdown that shows an embed in a post: a fenced block with the embed as one line of JSON. */
export function forumEmbedMarkdown(embed: unknown): string {
  const parsed = parseForumEmbed(embed);
  if (!parsed) throw new Error("Invalid forum media URL or kind");
  return `\`\`\`tarn-embed\n${JSON.stringify(parsed)}\n\`\`\``;
}
