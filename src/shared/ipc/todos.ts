import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { attachmentContentSchema, promptAttachmentsSchema } from "#shared/product/prompt-attachments.ts";
import { operation } from "./envelope.ts";

/** The longest text that a todo keeps. */
export const TODO_TEXT_MAX = 4_000;

export const todoItemSchema = z.strictObject({
  id: uuidSchema,
  projectId: uuidSchema,
  text: z.string(),
  /** Null while the todo is open. */
  doneAt: z.string().nullable(),
  createdAt: z.string(),
  attachments: z.array(
    z.strictObject({ id: uuidSchema, filename: z.string(), mediaType: z.string(), byteSize: z.int() }),
  ),
});
export type TodoItem = z.infer<typeof todoItemSchema>;

/** The project named, else the project of the thread named. */
export const todoScopeSchema = z.strictObject({ projectId: uuidSchema.optional(), threadId: uuidSchema.optional() });
export type TodoScope = z.infer<typeof todoScopeSchema>;

export const todos = {
  "todos.list": operation(todoScopeSchema, z.strictObject({ projectId: uuidSchema, todos: z.array(todoItemSchema) })),
  "todos.add": operation(
    todoScopeSchema.extend({
      // Twice what is kept: the store trims the text before it measures it.
      text: z.string().max(2 * TODO_TEXT_MAX),
      attachments: promptAttachmentsSchema.optional(),
    }),
    todoItemSchema,
  ),
  "todos.setDone": operation(z.strictObject({ id: uuidSchema, done: z.boolean() }), todoItemSchema),
  "todos.remove": operation(z.strictObject({ id: uuidSchema }), z.strictObject({ removed: z.boolean() })),
  "todos.attachment": operation(
    z.strictObject({ todoId: uuidSchema, attachmentId: uuidSchema }),
    attachmentContentSchema.extend({ byteSize: z.int() }),
  ),
};
