/** What every tool says of a thread that has no copy: none was made yet, or it was cleared to free its disk space. */
export const NO_COPY = "This thread has no copy of the folder now. Your next message makes one.";
