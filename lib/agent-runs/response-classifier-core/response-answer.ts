/*
 * Turns a model's loosely written answer into a checked verdict on a finished run's response, or
 * into null. The JSON object is cut out of the answer and read into fields, from which `verdictOf`
 * settles the disposition and clears whatever does not go with it. `confirmed` then holds the
 * blocking request against the response, and `withOpenPullRequests` comes last and drops pull
 * requests that are not open.
 */
import { type Fields, parseFields, textOf } from "#lib/agent-engines/loose-json.ts";
import { cutText } from "#shared/cut-text.ts";
import { DISPOSITIONS, type Disposition, REPLY_REASONS, type ResponseVerdict } from "./response-classification.ts";

const SUMMARY_MAX_CHARS = 120;
/** A summary is cut between words, unless too little were left. */
const SHORTEST_CUT = 40;

/**
 * None of these steps leads to "optional_follow_up"; that comes only from an answer's own
 * `disposition` field.
 */
const NEXT_STEPS: Readonly<Record<string, Disposition>> = {
  none: "complete",
  reply_in_chat: "awaiting_user",
  act_elsewhere: "awaiting_action",
  check_result: "needs_review",
};

/**
 * This is spread into verdicts, so they all share its one empty list, which must not be changed in
 * place.
 */
const UNCONFIRMED: Omit<ResponseVerdict, "requestFulfilled"> = {
  blockingRequest: null,
  disposition: "needs_review",
  reason: null,
  awaitedAction: null,
  awaitedPrUrls: [],
  summary: null,
};

/**
 * Reads what a model said of a finished run's response. Null when it holds no verdict. What the response would have to
 * ask of the person must really stand in it.
 */
export function readResponseAnswer(
  answer: string,
  { response, openPullRequests }: { response: string; openPullRequests: readonly { url: string }[] },
): ResponseVerdict | null {
  // Words around the object fall away. Without any brace both searches give -1 and the slice is
  // empty.
  const object = answer.slice(answer.indexOf("{"), answer.lastIndexOf("}") + 1);
  const fields = parseFields(object);
  const verdict = fields && verdictOf(fields);
  return verdict && withOpenPullRequests(confirmed(verdict, response), openPullRequests);
}

function verdictOf(fields: Fields): ResponseVerdict | null {
  const { requestFulfilled, nextStep } = fields;
  // An answer that names a next step must also say whether the request was fulfilled. One without
  // a step may leave that open.
  if (nextStep !== undefined && typeof requestFulfilled !== "boolean") return null;
  const next = textOf(nextStep);
  // The own-property check keeps inherited names such as "toString" from passing as steps. An
  // unknown step falls back to the `disposition` field.
  const asked =
    (next !== undefined && Object.hasOwn(NEXT_STEPS, next) && NEXT_STEPS[next]) ||
    DISPOSITIONS.find((known) => known === fields["disposition"]);
  if (!asked) return null;

  // Answers of older instructions told of such a decision as of a question.
  const mayAwait = asked === "awaiting_action" || (asked === "awaiting_user" && nextStep === undefined);
  const awaitsDecision = mayAwait && fields["awaitedAction"] === "pr_decision";
  // Delivery outweighs an open step: "act_elsewhere" with `requestFulfilled` true becomes
  // "complete".
  const disposition = requestFulfilled === true ? fulfilled(asked) : awaitsDecision ? "awaiting_action" : asked;
  const isBlocked = disposition === "awaiting_user" || disposition === "awaiting_action";
  const awaitedAction = awaitsDecision && disposition === "awaiting_action" ? "pr_decision" : null;
  const urls = fields["awaitedPrUrls"];
  // Spreading false adds no key, so a field that the answer lacked stays absent.
  return {
    ...(typeof requestFulfilled === "boolean" && { requestFulfilled }),
    ...("blockingRequest" in fields && {
      blockingRequest: isBlocked ? (textOf(fields["blockingRequest"])?.trim() ?? null) : null,
    }),
    disposition,
    reason:
      disposition === "awaiting_user" ? (REPLY_REASONS.find((known) => known === fields["reason"]) ?? "other") : null,
    awaitedAction,
    awaitedPrUrls: awaitedAction && Array.isArray(urls) ? urls.filter((url) => typeof url === "string") : [],
    summary: isBlocked || disposition === "needs_review" ? cleanSummary(fields["summary"]) : null,
  };
}

const fulfilled = (asked: Disposition) => (asked === "optional_follow_up" ? asked : "complete");

/** A request that the response does not make is one that the model made up. */
function confirmed(verdict: ResponseVerdict, response: string): ResponseVerdict {
  const { disposition, requestFulfilled, blockingRequest } = verdict;
  const isBlocked = disposition === "awaiting_user" || disposition === "awaiting_action";
  // Answers that do not say whether the request was fulfilled pass unchecked, as do verdicts that
  // wait for nobody.
  if (requestFulfilled !== false || !isBlocked) return verdict;
  const quote = onOneLine(blockingRequest ?? "");
  // Every text includes the empty string, so an empty quote has to be refused separately.
  return quote && onOneLine(response).includes(quote) ? verdict : { requestFulfilled, ...UNCONFIRMED };
}

function withOpenPullRequests(verdict: ResponseVerdict, open: readonly { url: string }[]): ResponseVerdict {
  if (!verdict.awaitedAction) return verdict;
  // URLs must match exactly. When none is left the action is cleared too, while the disposition
  // stays "awaiting_action".
  const awaitedPrUrls = [...new Set(verdict.awaitedPrUrls)].filter((url) => open.some((pr) => pr.url === url));
  return { ...verdict, awaitedPrUrls, awaitedAction: awaitedPrUrls.length > 0 ? verdict.awaitedAction : null };
}

function cleanSummary(value: unknown): string | null {
  // The full stop goes before the test for "null", so that "Null." also counts as no summary.
  const summary = onOneLine(textOf(value) ?? "").replace(/[.\s]+$/, "");
  if (summary === "" || summary.toLowerCase() === "null") return null;
  if (summary.length <= SUMMARY_MAX_CHARS) return summary;
  const cut = cutText(summary, SUMMARY_MAX_CHARS);
  const lastBlank = cut.lastIndexOf(" ");
  return `${(lastBlank > SHORTEST_CUT ? cut.slice(0, lastBlank) : cut).replace(/[,;:\s]+$/, "")}…`;
}

const onOneLine = (text: string) => text.trim().replace(/\s+/g, " ");
