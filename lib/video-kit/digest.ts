import { createHash } from "node:crypto";

/** Names what was bought, in its usage records. */
export const shortDigest = (text: string) => createHash("sha1").update(text).digest("hex").slice(0, 12);
