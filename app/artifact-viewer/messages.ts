/** What the person has marked in the artifact, and where. The text is empty once nothing is marked. */
export type MarkedPassage = {
  text: string;
  /** The heading above it. */
  section: string;
  /** In the artifact's window. */
  top: number;
  right: number;
};

/** What an artifact tells the viewer around it. Its own scripts can send anything. */
export type ArtifactMessage =
  | ({ type: "tarn:marked-passage" } & MarkedPassage)
  /** The person followed a link that leads out of the artifact. */
  | { type: "tarn:link"; url: string };

const MAX_TEXT = 2_000;
const MAX_SECTION = 200;

export function toArtifactMessage(message: unknown): ArtifactMessage | null {
  if (typeof message !== "object" || message === null) return null;
  const { type, text, section, top, right, url } = message as Record<string, unknown>;
  if (type === "tarn:link" && typeof url === "string" && url.length <= MAX_TEXT) return { type, url };
  if (type !== "tarn:marked-passage" || typeof text !== "string" || typeof section !== "string") return null;
  if (!Number.isFinite(top) || !Number.isFinite(right)) return null;
  return {
    type,
    text: text.slice(0, MAX_TEXT),
    section: section.slice(0, MAX_SECTION),
    top: top as number,
    right: right as number,
  };
}
