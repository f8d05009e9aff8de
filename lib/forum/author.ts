import { z } from "zod";

const id = z.string().min(1).max(100);

/** Who writes in the forum: the person, by the installation's id, or a bot. */
export const authorSchema = z.union([z.strictObject({ userId: id }), z.strictObject({ botSlug: id })]);
export type ForumAuthor = z.infer<typeof authorSchema>;

/** The bot that wrote something, or null for the person. */
export function botSlugOf(author: ForumAuthor): string | null {
  return "botSlug" in author ? author.botSlug : null;
}
