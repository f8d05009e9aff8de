import { z } from "zod";

/** A rectangle in pixels, from the upper left corner of what is visible of the page. */
export const pageRectSchema = z.object({
  x: z.number(),
  y: z.number(),
  w: z.number(),
  h: z.number(),
});
export type PageRect = z.infer<typeof pageRectSchema>;

/** An element of a previewed page as the person points at it; secrets are left out. */
export const previewElementSchema = z.object({
  /** Names the element as long as its document lives. */
  uid: z.string(),
  tag: z.string(),
  id: z.string(),
  classList: z.array(z.string()),
  attributes: z.record(z.string(), z.string()),
  /** The text content as comments find it again. */
  text: z.string(),
  /** The same for people, with blanks between separate elements. */
  readableText: z.string(),
  rect: pageRectSchema,
  selector: z.string(),
  /** The uids from the document's element down to the parent. */
  ancestors: z.array(z.string()),
});
export type PreviewElement = z.infer<typeof previewElementSchema>;

/** A component that drew an element, as far as the page tells. */
export const sourceEntrySchema = z.object({
  framework: z.enum(["vue", "react"]),
  component: z.string(),
  file: z.string().optional(),
  line: z.number().optional(),
});
export type SourceEntry = z.infer<typeof sourceEntrySchema>;

/** What an agent is told about an element that the person wants changed. */
export const elementContextSchema = z.object({
  page: z.object({
    url: z.string(),
    navigationRedacted: z.boolean(),
    title: z.string(),
    viewport: z.object({ width: z.number(), height: z.number(), devicePixelRatio: z.number() }),
    scroll: z.object({ x: z.number(), y: z.number() }),
  }),
  element: previewElementSchema,
  outerHtml: z.string(),
  nearbyHtml: z.string(),
  liveState: z.object({
    value: z.string().optional(),
    checked: z.boolean().optional(),
    selectedIndex: z.number().optional(),
  }),
  source: z
    .union([sourceEntrySchema, z.object({ framework: z.literal("dom"), attribute: z.string(), value: z.string() })])
    .nullable(),
  sourceStack: z.array(sourceEntrySchema),
});
export type ElementContext = z.infer<typeof elementContextSchema>;
