import { uuidSchema } from "../ids.ts";
import { RENDERER_SCHEME } from "./app-origin.ts";

/** Names a thread, and where in it to go, from anywhere: another application, the command line, a message. */
export type ThreadLink = {
  threadId: string;
  /** The run of a side conversation. */
  btw?: string;
  messageComment?: string;
  codeComment?: string;
  /** `prompt-`, `response-` or `comment-` and an id. */
  anchor?: string;
};

export const THREAD_LINK_SCHEME = RENDERER_SCHEME;
const THREAD_LINK_HOST = "thread";
const MAX_LINK = 2_048;
const ANCHOR = /^(?:prompt|response|comment)-(.*)$/is;

/** The thread link in a text, with every id in lower case, or null. What it points to within the thread may be malformed: it is then left out. */
export function parseThreadLink(raw: unknown): ThreadLink | null {
  if (typeof raw !== "string" || raw.length > MAX_LINK || !URL.canParse(raw)) return null;
  const url = new URL(raw);
  if (url.protocol !== `${THREAD_LINK_SCHEME}:` || url.host.toLowerCase() !== THREAD_LINK_HOST) return null;
  if (url.username || url.password) return null;

  const segments = url.pathname.split("/").filter(Boolean);
  const threadId = segments.length === 1 ? uuid(segments[0]) : undefined;
  if (!threadId) return null;

  const btw = uuid(url.searchParams.get("btw"));
  const messageComment = uuid(url.searchParams.get("messageComment"));
  const codeComment = uuid(url.searchParams.get("codeComment"));
  const anchor = anchorOf(url.hash);
  return {
    threadId,
    ...(btw && { btw }),
    ...(messageComment && { messageComment }),
    ...(codeComment && { codeComment }),
    ...(anchor && { anchor }),
  };
}

/** The window app's route to what a thread link names. */
export function threadLinkRoute(link: ThreadLink): string {
  const query = queryOf({
    btw: link.btw,
    messageCommentId: link.messageComment,
    codeCommentId: link.codeComment,
  });
  return `/thread/${link.threadId}${query}${hashOf(link)}`;
}

/** The text of a thread link, which `parseThreadLink` reads back. */
export function threadLinkText(link: ThreadLink): string {
  const query = queryOf({ btw: link.btw, messageComment: link.messageComment, codeComment: link.codeComment });
  return `${THREAD_LINK_SCHEME}://${THREAD_LINK_HOST}/${link.threadId}${query}${hashOf(link)}`;
}

function uuid(text: string | null | undefined): string | undefined {
  return uuidSchema.safeParse(text).data?.toLowerCase();
}

function anchorOf(hash: string): string | undefined {
  let anchor: string;
  try {
    anchor = decodeURIComponent(hash.replace(/^#/, ""));
  } catch {
    return undefined;
  }
  return uuid(ANCHOR.exec(anchor)?.[1]) && anchor.toLowerCase();
}

function queryOf(parameters: Record<string, string | undefined>): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) if (value) query.set(name, value);
  const text = query.toString();
  return text && `?${text}`;
}

function hashOf(link: ThreadLink): string {
  return link.anchor ? `#${link.anchor}` : "";
}
