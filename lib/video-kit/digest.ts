import { createHash } from "node:crypto";

/** Names a video by its name, and what was bought in its usage records. */
export const shortDigest = (text: string) => createHash("sha1").update(text).digest("hex").slice(0, 12);
