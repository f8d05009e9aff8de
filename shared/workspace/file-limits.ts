const KIB = 1_024;
const MIB = 1_024 * KIB;

/** The largest file that is read as text, edited, searched or compared, in bytes. */
export const WORKSPACE_TEXT_FILE_LIMIT = MIB;
/** The largest picture, video, sound or PDF that is read, in bytes. */
export const WORKSPACE_MEDIA_FILE_LIMIT = 25 * MIB;
/** The largest file that can be uploaded, in bytes. */
export const MAX_WORKSPACE_UPLOAD_BYTES = 10 * MIB;
/** What a request may carry: a little more than the largest file needs, so that a larger one is told its limit. */
export const MAX_WORKSPACE_BASE64_CHARS = Math.ceil((MAX_WORKSPACE_UPLOAD_BYTES * 4) / 3) + 4;
