import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { SandboxedFrameKind } from "#shared/transcript/sandboxed-frames.ts";
import { callOperation } from "../../base/call-operation.ts";

/** Gives documents addresses of their own, where they run under the policy of their kind instead of the window's. */
export function createSandboxedFrames(bridge: Pick<WindowBridge, "invoke">) {
  return {
    async address(kind: SandboxedFrameKind, document: string): Promise<string> {
      const { url } = await callOperation(bridge, "app.sandboxedFrame", { kind, document });
      return new URL(url).pathname;
    },
  };
}
