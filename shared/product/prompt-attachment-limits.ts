/** How many files one prompt may carry. */
export const MAX_RUN_ATTACHMENTS = 5;
/** The largest file that a prompt may carry, in bytes. */
export const MAX_RUN_ATTACHMENT_BYTES = 5 * 1_024 * 1_024;
