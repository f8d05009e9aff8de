export type OpenFile = {
  path: string;
  /** The text in the editor. */
  buffer: string;
  /** The same as last read or saved. */
  savedContent: string;
  /** What the file holds, in the form in which it holds it. */
  original: string;
  size: number;
  ext: string;
  /** The version of the file that `savedContent` matches. */
  version: string;
};

export const isModified = ({ buffer, savedContent }: OpenFile): boolean => buffer !== savedContent;
