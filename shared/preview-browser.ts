import { z } from "zod";
import { countSchema } from "./amounts.ts";
import { browserStateCheckSchema, elementSelectorSchema, minDurationSchema } from "./browser-check.ts";
import { uuidSchema } from "./ids.ts";

const tabIdSchema = z.string().min(1).max(100);

/** One tab of the live preview. */
export const previewTabInfoSchema = z.object({
  id: tabIdSchema,
  label: z.string().max(100),
  owner: z.enum(["user", "agent"]),
  /** Whether the agent may drive it. */
  agentAccess: z.boolean(),
  active: z.boolean(),
  url: z.string().max(4_000),
});
export type PreviewTabInfo = z.infer<typeof previewTabInfoSchema>;

const tabsSchema = z.array(previewTabInfoSchema).max(8);

/** The live preview that a prompt was submitted with. */
export const previewPromptContextSchema = z.object({
  /** The window's preview client: the only one that the run's browser commands go to. */
  clientId: uuidSchema,
  activeTabId: tabIdSchema,
  tabs: tabsSchema,
  /** True only when this very prompt asked to open or drive the preview; otherwise it has to be open already. */
  openOnCommand: z.boolean().optional(),
});
export type PreviewPromptContext = z.infer<typeof previewPromptContextSchema>;

/** A whole address, or a path of the app that is shown. */
const pageAddressSchema = z
  .string()
  .refine((url) => /^\/(?!\/)/.test(url) || (/^https?:\/\//i.test(url) && URL.canParse(url)), {
    error: "A web address, or a path of the app such as /settings.",
  });

const waitMsSchema = z.int().positive().max(20_000).optional();

/** One thing that an agent does in the page, or checks there. */
export const previewBrowserStepSchema = z.discriminatedUnion("kind", [
  browserStateCheckSchema,
  z.object({
    kind: z.literal("assert"),
    text: z.string().min(1).max(4_000),
    /** The region that is searched. */
    selector: elementSelectorSchema.optional(),
    present: z.boolean().optional(),
    ms: waitMsSchema,
    min_duration_ms: minDurationSchema,
  }),
  z.object({ kind: z.literal("goto"), url: pageAddressSchema }),
  z.object({ kind: z.literal("click"), selector: elementSelectorSchema }),
  z.object({
    kind: z.literal("type"),
    selector: elementSelectorSchema,
    value: z.string().max(20_000),
    /** Changes nothing: typing always replaces the whole value. */
    clear_first: z.boolean().optional(),
  }),
  /** Key names joined by "+", the modifiers first. */
  z.object({ kind: z.literal("press"), keys: z.string().min(1).max(100) }),
  z.object({
    kind: z.literal("selectOption"),
    selector: elementSelectorSchema,
    value: z.string().max(2_000).optional(),
    label: z.string().max(2_000).optional(),
    index: countSchema.optional(),
  }),
  z.object({ kind: z.literal("hover"), selector: elementSelectorSchema }),
  z.object({ kind: z.literal("check"), selector: elementSelectorSchema, checked: z.boolean().optional() }),
  z.object({ kind: z.literal("focus"), selector: elementSelectorSchema }),
  z.object({ kind: z.literal("reload") }),
  z.object({ kind: z.literal("goBack") }),
  z.object({
    kind: z.literal("wait"),
    selector: elementSelectorSchema.optional(),
    ms: waitMsSchema,
    /** "quiet": until no request is under way and the page has stood still for `quiet_ms`. */
    for: z.literal("quiet").optional(),
    quiet_ms: z.int().positive().max(2_000).optional(),
  }),
  z.object({
    kind: z.literal("scroll"),
    selector: elementSelectorSchema.optional(),
    to: z.enum(["top", "bottom", "left", "right"]).optional(),
    by: z.number().optional(),
    by_x: z.number().optional(),
  }),
  z.object({
    kind: z.literal("evaluate"),
    expression: z.string().min(1).max(20_000),
    result_limit: z.int().positive().max(64_000).optional(),
  }),
]);
export type PreviewBrowserStep = z.infer<typeof previewBrowserStepSchema>;

/** What an agent asks of the person's live preview. */
export const previewBrowserRequestSchema = z.object({
  /** The active tab when absent. */
  tabId: tabIdSchema.optional(),
  tabAction: z.enum(["list", "create", "select", "close"]).optional(),
  /** False leaves the page's outline out of the answer. */
  capture_outline: z.boolean().optional(),
  /** Answer with the tabs only, without reading the page. */
  metadataOnly: z.boolean().optional(),
  /** Keep the person's tab selected while another one is driven; true when absent. */
  background: z.boolean().optional(),
  /** Where to go before the steps. */
  url: pageAddressSchema.optional(),
  steps: z.array(previewBrowserStepSchema).max(40).default([]),
  screenshot: z.boolean().optional(),
  full_page: z.boolean().optional(),
  include_html: z.boolean().optional(),
  /** The region that the outline is limited to. */
  aria_scope: elementSelectorSchema.optional(),
  /** Answer with every network call, not only with the failed ones. */
  include_network: z.boolean().optional(),
  viewport: z
    .enum(["mobile-portrait", "mobile-landscape", "tablet-portrait", "tablet-landscape", "laptop", "reset"])
    .optional(),
});
export type PreviewBrowserRequest = z.infer<typeof previewBrowserRequestSchema>;

/** What keeps one page from flooding the way of an answer; in characters, and in entries of a list. */
export const PREVIEW_RESULT_LIMITS = {
  line: 4_000,
  url: 4_000,
  title: 2_000,
  aria: 250_000,
  html: 500_000,
  /** Outline and HTML together. The HTML gives way. */
  totalText: 600_000,
  steps: 40,
  logs: 100,
  components: 25,
  network: 200,
} as const;

const lineSchema = z.string().max(PREVIEW_RESULT_LIMITS.line);

export const previewBrowserStepResultSchema = z.object({
  /** The step's place in the request. */
  index: countSchema,
  kind: z.string(),
  ok: z.boolean(),
  error: lineSchema.optional(),
  detail: lineSchema.optional(),
});
export type PreviewBrowserStepResult = z.infer<typeof previewBrowserStepResultSchema>;

/** What the window answers once it ran a request. */
export const previewBrowserClientResultSchema = z.object({
  /** Every step ran, and neither the outline nor the screenshot failed. */
  ok: z.boolean(),
  tabId: z.string().max(100).optional(),
  tabs: tabsSchema.optional(),
  url: z.string().max(PREVIEW_RESULT_LIMITS.url).default(""),
  title: z.string().max(PREVIEW_RESULT_LIMITS.title).default(""),
  aria: z.string().max(PREVIEW_RESULT_LIMITS.aria).default(""),
  /** The components or source files that drew the page. */
  components: z.array(z.string().max(300)).max(PREVIEW_RESULT_LIMITS.components).default([]),
  html: z.string().max(PREVIEW_RESULT_LIMITS.html).default(""),
  steps: z.array(previewBrowserStepResultSchema).max(PREVIEW_RESULT_LIMITS.steps).default([]),
  evaluateResults: z
    .array(
      z.object({
        index: countSchema,
        value: z.string().max(64_000),
        limit: z.int().positive().max(64_000).optional(),
      }),
    )
    .max(PREVIEW_RESULT_LIMITS.steps)
    .default([]),
  consoleLogs: z.array(lineSchema).max(PREVIEW_RESULT_LIMITS.logs).default([]),
  failedRequests: z.array(lineSchema).max(PREVIEW_RESULT_LIMITS.logs).default([]),
  networkRequests: z.array(lineSchema).max(PREVIEW_RESULT_LIMITS.network).default([]),
  viewport: z
    .object({
      width: countSchema,
      height: countSchema,
      dpr: z.number().min(0),
      preset: z.string().max(60).optional(),
    })
    .optional(),
  /** Where the stored screenshot lies. */
  screenshotUrl: z.string().max(4_000).optional(),
  /** Why the outline or the screenshot failed. */
  note: lineSchema.optional(),
});
export type PreviewBrowserClientResult = z.infer<typeof previewBrowserClientResultSchema>;

/** What the agent receives. */
export const previewBrowserResultSchema = previewBrowserClientResultSchema.extend({
  /** A JPEG picture in base64. */
  screenshotJpegB64: z.string().optional(),
});
export type PreviewBrowserResult = z.infer<typeof previewBrowserResultSchema>;
