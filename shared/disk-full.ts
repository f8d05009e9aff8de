/** What the person reads wherever something could not be kept for want of room. */
export const DISK_FULL = "The disk is full. Free some space, then try again.";
