/** Marks each line as quoted: what somebody else wrote then can't pass for the words around it. */
export const quoted = (text: string): string => text.replace(/^/gm, "> ");
