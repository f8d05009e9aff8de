/** The lines that hold a patch together which begins with "*** Begin Patch". Agents learn this form in their training. */
export const PATCH_BEGIN = "*** Begin Patch";
export const PATCH_END = "*** End Patch";
export const FILE_HEADER = /^\*\*\* (Add|Delete|Update) File: (.+)$/;
export const MOVE_HEADER = /^\*\*\* Move to: (.+)$/;
/** Stands below the last lines of a file. */
export const END_OF_FILE = "*** End of File";
