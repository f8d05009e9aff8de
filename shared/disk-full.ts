/** What the person reads wherever something could not be kept for want of room. */
export const DISK_FULL = "The disk is full. Free some space, then try again.";

/** What they read of a run that waits for room by itself. */
export const DISK_FULL_HOLDS_RUN = "The disk is full. Free some space to go on.";
