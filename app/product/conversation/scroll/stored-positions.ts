import { z } from "zod";
import { rememberedMap } from "../../shell/base/remembered-map.ts";

const targetSchema = z.union([z.literal("bottom"), z.object({ runId: z.string(), offset: z.number() })]);

/** Where a reader was in a thread: at its end, or so many pixels below the beginning of a run. */
export type ScrollTarget = z.infer<typeof targetSchema>;

/** Where each thread was left. A thread without a position opens at its newest turn. */
export const storedPositions = rememberedMap("tarn-local:thread-positions", targetSchema, 200);
