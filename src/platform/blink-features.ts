/**
 * What the browser's pages can do beyond its defaults: a policy may forbid frames to take the keyboard unasked, so that
 * they can't read what the person types beside them.
 */
export const BLINK_FEATURES = "BlockingFocusWithoutUserActivation";

/** A page may name all that it and its frames connect to, and then they make no calls past its policy. */
export const BROWSER_FEATURES = "ConnectionAllowlists";
