import { type ForumEmbed, parseForumEmbed, safeForumMediaUrl } from "#shared/forum-media.ts";

/** A part of a post as it was written: words, or a medium that stands between them. */
export type BodySegment = { content: string } & ({ kind: "markdown" } | { kind: "embed"; embed: ForumEmbed });

const FENCE = /^ {0,3}(`{3,}|~{3,})(.*)$/;
const EMBED_INFO = "tarn-embed";

/** Cuts a post into its words and its media. A block that describes no safe medium stays text. */
export function splitForumBody(body: string): BodySegment[] {
  const segments: BodySegment[] = [];
  const lines = body.split("\n");
  let pending: string[] = [];
  const flush = () => {
    if (pending.length > 0) segments.push({ kind: "markdown", content: pending.join("\n") });
    pending = [];
  };
  const add = (embed: ForumEmbed, written: string) => {
    flush();
    segments.push({ kind: "embed", embed, content: written });
  };

  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!;
    const [, fence, info = ""] = FENCE.exec(line) ?? [];
    // Backticks that close on the same line are code inside a sentence.
    if (!fence || (fence[0] === "`" && info.includes("`"))) {
      const embed = forumLinkKind(line);
      if (embed) add(embed, line);
      else pending.push(line);
      continue;
    }
    const end = closingLine(lines, at + 1, fence);
    const isEmbed = info.trim() === EMBED_INFO && end !== null;
    const embed = isEmbed ? parseForumEmbed(parsed(lines.slice(at + 1, end).join("\n"))) : null;
    const last = end ?? lines.length - 1;
    const block = lines.slice(at, last + 1);
    if (embed) add(embed, block.join("\n"));
    else for (const kept of block) pending.push(kept);
    at = last;
  }
  flush();
  return segments;
}

function closingLine(lines: readonly string[], from: number, fence: string): number | null {
  const closing = new RegExp(`^ {0,3}${fence[0]}{${fence.length},}[ \\t]*$`);
  for (let at = from; at < lines.length; at++) if (closing.test(lines[at]!)) return at;
  return null;
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return null;
  }
}

const LINE_LINK = /^!?\[([^\]]*)\]\(([^\s)]+)\)$/;
const LINE_ADDRESS = /^<?((?:https:\/\/|\/)[^\s<>]*)>?$/i;
const ID = "[0-9a-f-]{36}";
const KINDS: readonly [path: RegExp, kind: ForumEmbed["kind"]][] = [
  [/\.(?:mp4|webm)$/i, "video"],
  [/\.(?:png|jpe?g|gif|webp)$/i, "image"],
  [/\.pdf$/i, "pdf"],
  [new RegExp(`^/a/${ID}$`, "i"), "artifact"],
  [new RegExp(`^/api/(?:forum/attachments|artifacts)/${ID}$`, "i"), "attachment"],
];

/** The medium to which a line leads that holds nothing but its link. */
export function forumLinkKind(line: string): ForumEmbed | null {
  const text = line.trim();
  const [, title = "", target = LINE_ADDRESS.exec(text)?.[1]] = LINE_LINK.exec(text) ?? [];
  const url = target && safeForumMediaUrl(target);
  if (!url) return null;
  const { pathname } = new URL(url, "https://post.invalid");
  const kind = KINDS.find(([path]) => path.test(pathname))?.[1];
  return kind ? { url, kind, title: title || "Attachment" } : null;
}
