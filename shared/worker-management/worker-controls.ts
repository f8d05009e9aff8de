import { z } from "zod";
import { uuidSchema } from "../ids.ts";

/** A message to a worker, and how far it got. */
export const workerMessageReceiptSchema = z.object({
  id: z.string(),
  workerId: z.string(),
  author: z.enum(["lead", "human"]),
  authorId: z.string().optional(),
  text: z.string(),
  sequence: z.int(),
  /** The checkpoint that the message answers. */
  checkpoint: z.int().optional(),
  delivery: z.enum(["queued", "included", "reply", "undelivered"]),
  updatedAt: z.number(),
});
export type WorkerMessageReceipt = z.infer<typeof workerMessageReceiptSchema>;

const workerActionSchema = z.enum(["message", "pause", "resume", "cancel"]);
export type WorkerAction = z.infer<typeof workerActionSchema>;

export const WORKER_MESSAGE_MAX = 20_000;

/** A control that the person sends. Its id makes sending it again harmless. */
export const workerControlInputSchema = z
  .object({
    id: uuidSchema,
    workerId: z.string().min(1).max(200),
    action: workerActionSchema,
    message: z.string().trim().min(1).max(WORKER_MESSAGE_MAX).optional(),
    /** The checkpoint that the message answers. */
    checkpoint: z.int().positive().optional(),
  })
  .refine((control) => control.action !== "message" || control.message !== undefined, {
    path: ["message"],
    message: "A message is required",
  });
export type WorkerControlInput = z.infer<typeof workerControlInputSchema>;

/** A control as the controller keeps it and hands it to the engine. */
export const workerControlSchema = workerControlInputSchema.safeExtend({
  authorId: z.string(),
  createdAt: z.number(),
});
export type WorkerControl = z.infer<typeof workerControlSchema>;

/** What the engine did with a control. */
export const workerControlReceiptSchema = z.object({
  id: uuidSchema,
  workerId: z.string(),
  action: workerActionSchema,
  status: z.enum(["queued", "reply", "pause-requested", "resumed", "cancel-requested", "rejected"]),
  error: z.string().optional(),
  updatedAt: z.number(),
});
export type WorkerControlReceipt = z.infer<typeof workerControlReceiptSchema>;

/** The receipts with which an engine asks for the controls that still wait for it. */
export const workerControlExchangeSchema = z.object({
  receipts: z.array(workerControlReceiptSchema).max(100).default([]),
});
export type WorkerControlExchange = z.infer<typeof workerControlExchangeSchema>;
