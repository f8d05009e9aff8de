import type { ReplyEnvelope } from "./envelope.ts";
import type { OperationName, OperationReply, OperationRequest } from "./operations.ts";
import type { StreamHandlers, StreamReader } from "./stream-client.ts";
import type { StreamSpec } from "./streams.ts";

/** The page's only road to the rest of the application: the global `tarnLocal`. */
export type WindowBridge = {
  /** Always answers with an envelope; a failure is one of its two forms. */
  invoke<Name extends OperationName>(
    operation: Name,
    request?: OperationRequest<Name>,
  ): Promise<ReplyEnvelope<OperationReply<Name>>>;
  openStream<Spec extends StreamSpec>(spec: Spec, handlers: StreamHandlers<Spec["kind"]>): Promise<StreamReader>;
};
