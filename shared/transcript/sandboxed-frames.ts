import { VISUAL_REPLY_CSP, VISUAL_REPLY_SANDBOX } from "./visual-replies/policy.ts";

/** The documents that main serves on the app scheme, each kind with a sandboxed policy of its own. */
export const SANDBOXED_FRAME_KINDS = ["wireframe", "visual-reply", "workspace-file"] as const;
export type SandboxedFrameKind = (typeof SANDBOXED_FRAME_KINDS)[number];

/** The longest document of one frame, in characters. */
export const SANDBOXED_FRAME_MAX_CHARS = 2_000_000;

export function isSandboxedFrameKind(value: unknown): value is SandboxedFrameKind {
  return SANDBOXED_FRAME_KINDS.some((kind) => kind === value);
}

/** The policy with which a visual reply is served into a frame of the given origin's pages. */
export function visualReplyFrameContentSecurityPolicy(frameAncestor: string): string {
  return `sandbox ${VISUAL_REPLY_SANDBOX}; ${VISUAL_REPLY_CSP}; frame-ancestors ${frameAncestor}`;
}
