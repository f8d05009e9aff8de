import { z } from "zod";

/** An element of a page: a reference from its outline, a name, a role, or any CSS selector. */
export const elementSelectorSchema = z.string().min(1).max(1_000);

// The descriptions below reach the agents: they are the documentation of the tool that takes these steps.

export const minDurationSchema = z
  .int()
  .min(500)
  .max(60_000)
  .optional()
  .describe(
    "Minimum milliseconds of readable playback from this scene check to the next scene check in a narrated recording. Use after meaningful product changes, including inside authored films. In a demo the renderer holds the result on screen to make up a shortfall. In an authored film voiced with your own lines the recording itself keeps the scene up this long and the next line waits. What cannot be met is reported in narrationWarnings.",
  );

/** The browser step that checks what state the page is in. */
export const browserStateCheckSchema = z
  .object({
    kind: z.literal("assert_state"),
    min_duration_ms: minDurationSchema,
    selector: elementSelectorSchema.optional(),
    checked: z.boolean().optional(),
    enabled: z.boolean().optional(),
    visible: z.boolean().optional(),
    count: z.int().min(0).optional(),
    value: z.string().max(4_000).optional(),
    text: z.string().max(4_000).optional(),
    match: z
      .enum(["equals", "contains"])
      .optional()
      .describe("Text/value matching. Default equals; text whitespace is normalized."),
    expression: z
      .string()
      .min(1)
      .max(20_000)
      .optional()
      .describe("Read-only synchronous page expression returning boolean true; use instead of selector/state fields."),
    ms: z.int().positive().max(20_000).optional().describe("Time to reach the expected state, default 9000ms."),
    for_ms: z
      .int()
      .positive()
      .max(20_000)
      .optional()
      .describe(
        "After the first match, require every sample to match for this duration. Fails immediately on a reversal. Use to detect delayed resets; sampled every 50ms.",
      ),
  })
  .describe(
    "Check actual state, not just a label. Confirm the triggering operation completed first. Missing controls cannot pass checked/enabled/value/text checks. Use count:0 or visible:false for absence.",
  );
export type BrowserStateCheck = z.infer<typeof browserStateCheckSchema>;
