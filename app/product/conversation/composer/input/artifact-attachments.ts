/** A file that a run attached to what it wrote, kept in the artifacts library. */
export type ArtifactAttachment = { artifactId: string; filename: string; mediaType: string; byteSize: number };

/** The attachments that a record of a run carries. Whatever is no attachment is passed over: agents write these. */
export function readArtifactAttachments({ attachments }: { attachments?: unknown }): ArtifactAttachment[] {
  if (!Array.isArray(attachments)) return [];
  return attachments.flatMap((entry: unknown) => {
    const { artifactId, filename, mediaType, byteSize } = (entry ?? {}) as Record<string, unknown>;
    if (typeof artifactId !== "string" || typeof filename !== "string") return [];
    return {
      artifactId,
      filename,
      mediaType: typeof mediaType === "string" ? mediaType : "image/png",
      byteSize: typeof byteSize === "number" ? byteSize : 0,
    };
  });
}
