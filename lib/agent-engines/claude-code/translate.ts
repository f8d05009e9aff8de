import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { countUnhandled } from "../event-counts.ts";
import { countOf, type Fields, fieldsOf, filledTextOf, isFields, numberOf, textOf } from "../loose-json.ts";
import { resetInstant } from "../reset-instant.ts";
import { translateAssistant, translateUser } from "./translate-messages.ts";
import { translateResult } from "./translate-result.ts";
import { type ClaudeCodeTranslateState, status, type Translating, UNHANDLED_KEY_MAX } from "./translate-state.ts";
import { translateStreamEvent } from "./translate-stream.ts";
import { translateSystem } from "./translate-system.ts";

type Translation = (line: Fields, translating: Translating) => TarnEvent[];

const TRANSLATIONS: Record<string, Translation> = {
  system: translateSystem,
  stream_event: translateStreamEvent,
  assistant: translateAssistant,
  user: translateUser,
  result: translateResult,
  auth_status: ({ isAuthenticating, error }) => {
    if (isAuthenticating === true) return status("Reconnecting Claude account…");
    const problem = filledTextOf(error);
    return problem ? status("Claude authentication needs attention", problem) : status("Claude account connected");
  },
  rate_limit_event: translateRateLimit,
  tool_progress: ({ subagent_retry: retry }) => {
    if (!isFields(retry)) return [];
    const note = `attempt ${countOf(retry["attempt"]) || "?"}/${countOf(retry["max_retries"]) || "?"}`;
    return status("Claude sub-agent is retrying", note);
  },
  tool_use_summary: ({ summary }) =>
    typeof summary === "string" ? status("Claude used workspace tools", summary) : [],
  keep_alive: () => [],
  command_lifecycle: () => [],
  control_response: () => [],
};

/**
 * The run events that a line of Claude Code stands for. `requestedModel` is named where Claude Code names none. What is
 * learned on the way is kept in the state, which gets every line of its process in their order.
 */
export function translateClaudeCodeMessage(
  line: unknown,
  state: ClaudeCodeTranslateState,
  requestedModel: string,
  now = Date.now(),
): TarnEvent[] {
  if (!isFields(line)) return [];
  const type = textOf(line["type"]) ?? "unknown";
  if (Object.hasOwn(TRANSLATIONS, type)) return TRANSLATIONS[type]!(line, { state, now, requestedModel });
  countUnhandled(state.unhandled, type, UNHANDLED_KEY_MAX);
  return [];
}

/** The `uuid` with which a prompt was sent, once the model has received it. */
export const deliveredToClaude = ({ type, isReplay, uuid }: Fields): string | undefined =>
  type === "user" && isReplay === true ? textOf(uuid) : undefined;

/** Whether the provider refuses the sign-in. Claude Code would try again for minutes. */
export const isSignInRefused = ({ type, subtype, error }: Fields): boolean =>
  type === "system" && subtype === "api_retry" && error === "authentication_failed";

export const SIGN_IN_REFUSED =
  "Claude Code's sign-in was refused. Run `claude auth login` or check its API key, then try again.";

function translateRateLimit({ rate_limit_info: info }: Fields, { now }: Translating): TarnEvent[] {
  const { status: limit, resetsAt, utilization } = fieldsOf(info);
  if (limit === "rejected") {
    const retryAt = resetInstant(numberOf(resetsAt), now);
    return [{ kind: "rate-limit", data: { retryAt, attempt: 1, message: "Claude subscription usage limit reached" } }];
  }
  if (limit !== "allowed_warning") return [];
  const used = numberOf(utilization);
  const note = used === undefined ? undefined : `${Math.round(used * 100)}% used`;
  return status("Claude usage limit is nearly reached", note);
}
