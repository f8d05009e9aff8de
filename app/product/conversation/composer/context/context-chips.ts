/** Something outside the prompt that its text refers to. */
export type ContextChip = {
  /**
   * The prefix keeps mentions and links apart, and repeats are dropped beforehand, so a key is
   * unique within one list.
   */
  key: string;
  label: string;
  detail: string;
  icon: "person" | "model" | "file" | "github" | "slack" | "link";
  /** What has to go from the text for the chip to go. */
  removeText: string;
};

type Mentions = {
  humanMentionHandle?: string | null | undefined;
  specialistHandle?: string | null | undefined;
  modelMention?: { handle: string; costLabel: string | null } | null | undefined;
};

const MAX_CHIPS = 8;
const MENTION = /(?<!\S)@([^\s@]+)/g;
/**
 * Stops before closing brackets, quotes and commas, so a link in parentheses comes without the
 * `)`.
 */
const LINK = /https?:\/\/[^\s)\]}>,"']+/g;

/** The mentions and links in a prompt, each once. */
export function contextChips(text: string, asked: Mentions = {}): ContextChip[] {
  // A set keeps the order of first appearance. `matchAll` works on a copy of the pattern, so the
  // shared global ones carry no position from one call to the next.
  const handles = new Set([...text.matchAll(MENTION)].map(([, handle]) => handle!));
  const links = new Set([...text.matchAll(LINK)].map(([link]) => link));
  // Mentions stand before links, so the limit cuts links first: eight mentions leave no room for
  // one.
  return [...[...handles].map((handle) => mentionChip(handle, asked)), ...[...links].map(linkChip)].slice(0, MAX_CHIPS);
}

function mentionChip(handle: string, { humanMentionHandle, specialistHandle, modelMention }: Mentions): ContextChip {
  // `src/app/main.ts` is shown as `main.ts`. A handle that ends in a slash has an empty last part
  // and is shown whole.
  const chip = { key: `mention:${handle}`, label: handle.split("/").at(-1) || handle, removeText: `@${handle}` };
  if (handle === humanMentionHandle) return { ...chip, detail: "human comment", icon: "person" };
  if (handle === specialistHandle) return { ...chip, detail: "specialist opinion", icon: "person" };
  // Any handle that is none of the three known ones is taken for a file.
  if (handle !== modelMention?.handle) return { ...chip, detail: "file mention", icon: "file" };
  const { costLabel } = modelMention;
  return { ...chip, detail: costLabel ? `model opinion · ${costLabel}` : "model opinion", icon: "model" };
}

function linkChip(link: string): ContextChip {
  return { key: `url:${link}`, ...linkName(link), detail: "link", removeText: link };
}

function linkName(link: string): Pick<ContextChip, "label" | "icon"> {
  const url = URL.parse(link);
  if (!url) return { label: link, icon: "link" };
  const host = url.hostname.replace(/^www\./, "");
  // The dot in `.slack.com` keeps out hosts that merely end in the same letters.
  if (host === "slack.com" || host.endsWith(".slack.com")) return { label: "Slack link", icon: "slack" };
  if (host !== "github.com") return { label: host, icon: "link" };
  // `/a/shop/pull/42` gives `a`, `shop`, `pull` and `42`; the filter drops the empty part before
  // the first slash.
  const [owner, repository, kind, number] = url.pathname.split("/").filter(Boolean);
  const isNumber = number !== undefined && /^\d+$/.test(number);
  if (kind === "pull" && isNumber) return { label: `PR #${number}`, icon: "github" };
  if (kind === "issues" && isNumber) return { label: `Issue #${number}`, icon: "github" };
  return { label: owner && repository ? `${owner}/${repository}` : host, icon: "github" };
}

/** Takes a mention or a link out of the text, and closes only the gap that it leaves. */
export function withoutReference(text: string, reference: string): string {
  // Searches with the patterns that made the chips, so only a whole mention or link counts, and
  // only its first occurrence goes.
  const found = [...text.matchAll(MENTION), ...text.matchAll(LINK)].find(([written]) => written === reference);
  if (!found) return text;
  const at = found.index;
  const before = text.slice(0, at);
  const after = text.slice(at + reference.length);
  return before === "" || /\s$/.test(before) ? before + after.replace(/^[ \t]+/, "") : before + after;
}
