import { z } from "zod";
import { pageRectSchema, previewElementSchema } from "./preview-element.ts";

// What the window and the script inside a previewed page tell each other. The page may send any of it itself.

export const serializedValueSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("primitive"), value: z.string() }),
  z.object({ kind: z.literal("error"), name: z.string(), message: z.string(), stack: z.string() }),
  z.object({ kind: z.literal("element"), tag: z.string(), id: z.string(), className: z.string() }),
  z.object({ kind: z.literal("json"), value: z.string() }),
]);
/** A value of the page: what it logged, or what a script gave. */
export type SerializedValue = z.infer<typeof serializedValueSchema>;

export const consoleLevelSchema = z.enum(["log", "info", "warn", "error", "debug"]);
export type ConsoleLevel = z.infer<typeof consoleLevelSchema>;

const headersSchema = z.record(z.string(), z.string());

const requestBodySchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("text"), text: z.string() }),
  z.object({ kind: z.literal("formdata"), entries: z.array(z.tuple([z.string(), z.string()])) }),
  z.object({ kind: z.literal("binary"), size: z.number(), type: z.string() }),
]);
export type RequestBody = z.infer<typeof requestBodySchema>;

const responseBodySchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("text"), text: z.string(), contentType: z.string() }),
  z.object({ kind: z.literal("binary"), contentType: z.string() }),
]);
export type ResponseBody = z.infer<typeof responseBodySchema>;

const networkSchema = z.discriminatedUnion("phase", [
  z.object({
    type: z.literal("tarn:network"),
    phase: z.literal("start"),
    id: z.string(),
    method: z.string(),
    /** As the page gave it, so possibly relative. */
    url: z.string(),
    requestHeaders: headersSchema,
    requestBody: requestBodySchema.nullable(),
    ts: z.number(),
  }),
  z.object({
    type: z.literal("tarn:network"),
    phase: z.literal("end"),
    id: z.string(),
    /** 0 when the request failed. */
    status: z.number(),
    ok: z.boolean(),
    durationMs: z.number(),
    responseHeaders: headersSchema.optional(),
    responseBody: responseBodySchema.nullable().optional(),
    error: z.string().optional(),
    ts: z.number(),
  }),
]);

export const previewMessageSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("tarn:bridge-ready"), version: z.literal(1) }),
  z.object({
    type: z.literal("tarn:navigation"),
    url: z.string(),
    title: z.string(),
    navigationType: z.enum(["load", "push", "replace", "traverse"]),
  }),
  z.object({ type: z.literal("tarn:loading"), loading: z.boolean() }),
  z.object({ type: z.literal("tarn:error"), message: z.string(), source: z.string(), path: z.string() }),
  z.object({
    type: z.literal("tarn:console"),
    level: consoleLevelSchema,
    args: z.array(serializedValueSchema),
    ts: z.number(),
  }),
  networkSchema,
  z.object({ type: z.literal("tarn:dom-mutated"), count: z.number(), ts: z.number() }),
  z.object({ type: z.literal("tarn:browser-result"), commandId: z.string(), success: z.boolean(), data: z.unknown() }),
  z.object({
    type: z.literal("tarn:frame-result"),
    frameId: z.unknown(),
    dataUrl: z.string().optional(),
    error: z.string().optional(),
  }),
  z.object({
    type: z.literal("tarn:element-picked"),
    element: previewElementSchema,
    /** All of them, where several were picked. */
    elements: z.array(previewElementSchema).optional(),
    region: pageRectSchema.optional(),
    ts: z.number(),
  }),
  z.object({ type: z.literal("tarn:picker-selection"), count: z.number() }),
  z.object({ type: z.literal("tarn:picker-state"), active: z.boolean() }),
  z.object({ type: z.literal("tarn:picker-cancelled"), ts: z.number() }),
  z.object({ type: z.literal("tarn:picker-shortcut"), ts: z.number() }),
  z.object({ type: z.literal("tarn:context-menu"), element: previewElementSchema, x: z.number(), y: z.number() }),
  z.object({ type: z.literal("tarn:context-menu-dismiss") }),
  z.object({ type: z.literal("tarn:open-tab"), url: z.string(), background: z.boolean() }),
]);
/** From the page to the window. */
export type PreviewMessage = z.infer<typeof previewMessageSchema>;

/** From the window to the page. The first one has to be repeated until the page answers that it is ready. */
export type PreviewOrder =
  | { type: "tarn:bridge-init"; background?: boolean; captureActive?: boolean; apps?: readonly string[] }
  /** The origins of the thread's apps, to which a page may lead. */
  | { type: "tarn:apps"; apps: readonly string[] }
  | { type: "tarn:browser-command"; commandId: string; command: string; args?: Record<string, unknown> }
  | { type: "tarn:browser-cancel"; commandId: string }
  | { type: "tarn:background"; background: boolean }
  | { type: "tarn:capture-active"; active: boolean }
  | { type: "tarn:capture-frame"; frameId: unknown };
