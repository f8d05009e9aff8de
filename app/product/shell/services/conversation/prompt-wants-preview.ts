/**
 * Decides from the wording alone whether a prompt wants the live preview. The text is lowercased,
 * its curly quotes made straight and cut into sentences, and one sentence that passes every test
 * is enough.
 */
const NAMED = /\b(?:browser ?preview|preview browser|live preview)\b/;
const AIMED_AT = /\b(?:open|reopen|show|launch|use|in|into|using)(?: up)?(?: (?:the|my|our))? preview\b/;
const ACTION =
  /\b(?:open|reopen|show|launch|load|navigate|visit|go|take|bring|use|drive|control|click|type|fill|select|scroll|test|check|inspect|look)\b/;
const NEGATED = /\b(?:do not|don't|dont|never|avoid|without|instead of|rather than)\b.{0,100}?\bpreview\b/;
const QUESTION = /^(?:why|what|how|when|where|does|did|is|was)\b/;
const REQUEST = /\b(?:please|(?:can|could|would|will) you)\b/;
/**
 * Taken out before ACTION is tested, so that "open" as a state is no request: "the live preview is
 * open" leaves "the live", which has no action word.
 */
const ALREADY_OPEN = /\bpreview (?:is|was|has been)(?: already)? open(?:ed)?\b/g;

/** Whether a prompt asks the agent to open or drive the live preview, which then may open for it. */
export function promptWantsPreviewBrowser(prompt: string): boolean {
  return prompt
    .toLowerCase()
    .replace(/[‘’]/g, "'")
    .split(/[.!?\r\n]+/)
    .some((sentence) => asksForPreview(sentence.trim().replace(/\s+/g, " ")));
}

function asksForPreview(sentence: string): boolean {
  if (!NAMED.test(sentence) && !AIMED_AT.test(sentence)) return false;
  if (NEGATED.test(sentence) || (QUESTION.test(sentence) && !REQUEST.test(sentence))) return false;
  return ACTION.test(sentence.replace(ALREADY_OPEN, ""));
}
