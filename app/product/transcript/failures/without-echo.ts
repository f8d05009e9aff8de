import type { TranscriptState } from "#shared/events/transcript-state.ts";

/** A run as its page tells it: some agents give the reason of their failure as an answer too, and once is enough. */
export function withoutEcho(state: TranscriptState): TranscriptState {
  const reason = state.status === "error" && state.error?.message.trim();
  const last = state.parts.at(-1);
  if (!reason || last?.type !== "text" || last.text.trim() !== reason) return state;
  return { ...state, timeline: state.timeline.filter(({ kind, id }) => kind !== "part" || id !== last.id) };
}
