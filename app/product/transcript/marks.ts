// The names by which find, the map and tests know the pieces of a transcript.

export const runMark = (runId: string): string => `run-${runId}`;
/** Of merged reasoning the id names all its parts. */
export const partMark = (partId: string): string => `part-${partId}`;
export const stageMark = (stageId: string): string => `stage-${stageId}`;
export const messageMark = (messageId: string): string => `thread-message-${messageId}`;
export const TOOL_HEADER_MARK = "tool-header";

export const marked = (mark: string): string => `[data-testid="${CSS.escape(mark)}"]`;
export const toolCallSelector = (callId: string): string => `[data-tool-call-id="${CSS.escape(callId)}"]`;
