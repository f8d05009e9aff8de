const HEAD = "Standing direction updated. Mode: ";

/** What the conversation with Tarn is told, in the person's name, of the direction and the leave that they have given it. */
export function directionPost({ autonomy, direction }: { autonomy: string; direction: string }): string {
  return `${HEAD}${autonomy}.\n\n${direction || "No direction has been set."}`;
}

export const isDirectionPost = (body: string): boolean => body.startsWith(HEAD);
