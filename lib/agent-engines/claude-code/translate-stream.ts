/*
 * Turns the events of a streaming answer into parts, deltas and tool calls as they arrive. An
 * event is first matched to its message, by the id on its line or else by the active message, and
 * then to a block by its index. Starts open blocks, deltas grow them and stops finish them, though
 * a text or thinking delta can also open its own part. Message, usage and stop reason are kept in
 * the shared state, where the result of the turn later finds them.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { countUnhandled } from "../event-counts.ts";
import { type Fields, fieldsOf, numberOf, textOf } from "../loose-json.ts";
import {
  addPart,
  finalizeBlock,
  finalizeMessage,
  growArguments,
  growPart,
  openTool,
  type Place,
  partAt,
  partEvent,
  toolEvent,
} from "./blocks.ts";
import { retractBlocks } from "./translate-messages.ts";
import {
  belongsTo,
  type ClaudeCodeTranslateState,
  type ClaudeMessage,
  messageOf,
  noteModel,
  type PartBlock,
  type Translating,
  UNHANDLED_KEY_MAX,
} from "./translate-state.ts";
import { noteUsage } from "./usage.ts";

/** A message of the model as it streams in. */
export function translateStreamEvent(line: Fields, { state, now }: Translating): TarnEvent[] {
  const event = fieldsOf(line["event"]);
  const type = textOf(event["type"]) ?? "unknown";
  if (type === "message_start") {
    const started = fieldsOf(event["message"]);
    const message = messageOf(state, textOf(started["id"]), "synthetic");
    // Later events without an `api_message_id` go to this message.
    state.activeMessageId = message.id;
    belongsTo(message, line, state);
    noteModel(started["model"], state);
    return noteUsage(started["usage"], message, line, state);
  }
  // Has to leave before messageOf, which would make up a message for a ping that comes between two
  // answers.
  if (type === "ping") return [];

  // Sub-agents may speak at the same time.
  const message = messageOf(state, textOf(line["api_message_id"]) ?? state.activeMessageId, "synthetic");
  state.activeMessageId = message.id;
  belongsTo(message, line, state);
  const place: Place = { message, index: numberOf(event["index"]) ?? 0, state, now };
  switch (type) {
    case "content_block_start":
      return startBlock(fieldsOf(event["content_block"]), place);
    case "content_block_delta":
      return continueBlock(fieldsOf(event["delta"]), place);
    case "content_block_stop": {
      const block = message.blocks.get(place.index);
      return block ? finalizeBlock(block, now) : [];
    }
    case "message_delta": {
      const { stop_reason: stopReason } = fieldsOf(event["delta"]);
      // A reason given as null overwrites the earlier one, while a missing field leaves it as it
      // was.
      if (stopReason !== undefined) state.lastStopReason = textOf(stopReason) ?? null;
      return noteUsage(event["usage"], message, line, state);
    }
    case "message_stop":
      // An event without an id that follows now gets a new message and is not added to this
      // finished one.
      state.activeMessageId = undefined;
      return [...takeBackAbandoned(line, message, state), ...finalizeMessage(message, now)];
    default:
      countUnhandled(state.unhandled, `stream.${type}`, UNHANDLED_KEY_MAX);
      return [];
  }
}

/** An answer whose connection broke begins again, or goes on in another message that repeats what it had said. */
function takeBackAbandoned(line: Fields, message: ClaudeMessage, state: ClaudeCodeTranslateState): TarnEvent[] {
  // With a `from_block_index` of 2, blocks 0 and 1 stay and those from 2 on are taken back.
  const from = numberOf(fieldsOf(line["abandoned_blocks"])["from_block_index"]);
  if (from === undefined) return [];
  return retractBlocks([message], (index) => index >= from, "The connection to the model broke.", state);
}

function startBlock(block: Fields, place: Place): TarnEvent[] {
  const type = textOf(block["type"]) ?? "unknown";
  if (type === "text") return startPart("text", textOf(block["text"]), place);
  if (type === "thinking") return startPart("reasoning", textOf(block["thinking"]), place);
  if (type === "redacted_thinking") return startPart("reasoning", "", place);
  // A tool call without an id or a name cannot be followed, so it drops through to the ignored
  // blocks.
  const id = textOf(block["id"]);
  const name = textOf(block["name"]);
  if ((type === "tool_use" || type === "server_tool_use") && id && name) {
    return [toolEvent(openTool(id, name, fieldsOf(block["input"]), place))];
  }
  const { message, index, state, now } = place;
  // Holds the index, so that later events for it find a block, one that counts as finished from
  // the start.
  message.blocks.set(index, { kind: "ignored", startedAt: now, final: true, confirmed: true });
  countUnhandled(state.unhandled, `stream.block.${type}`, UNHANDLED_KEY_MAX);
  return [];
}

function startPart(kind: PartBlock["kind"], text = "", place: Place): TarnEvent[] {
  // A part of this kind that is already open at this place is kept, and no second opening event is
  // sent.
  return partAt(kind, place) ? [] : [partEvent(addPart(kind, text, place), place.now)];
}

function continueBlock(delta: Fields, place: Place): TarnEvent[] {
  const { message, index, state, now } = place;
  const type = textOf(delta["type"]) ?? "unknown";
  if (type === "text_delta") return continuePart("text", textOf(delta["text"]), place);
  if (type === "thinking_delta") return continuePart("reasoning", textOf(delta["thinking"]), place);
  // A signature has no words to show. It is known, so it is not counted as unhandled.
  if (type === "signature_delta") return [];
  const block = message.blocks.get(index);
  if (type === "input_json_delta" && block?.kind === "tool") {
    return growArguments(block, textOf(delta["partial_json"]) ?? "", now);
  }
  // Arguments for a block that is no tool get a key of their own, apart from unknown kinds of
  // delta.
  const shape = type === "input_json_delta" ? "input_json_without_tool" : type;
  countUnhandled(state.unhandled, `stream.delta.${shape}`, UNHANDLED_KEY_MAX);
  return [];
}

function continuePart(kind: PartBlock["kind"], delta = "", place: Place): TarnEvent[] {
  if (delta === "") return [];
  const known = partAt(kind, place);
  const part = known ?? addPart(kind, "", place);
  // Built while the part is still empty. If growPart ran first, the opening event would hold the
  // delta's words too, and a reader who appends deltas would have them twice.
  const opened = known ? [] : [partEvent(part, place.now)];
  growPart(part, delta, place.state);
  return [...opened, { kind: "message.part.delta", data: { partId: part.partId, delta } }];
}
