/** A place in a file: lines and columns count from 1. */
export type FileLocation = { line?: number | undefined; endLine?: number | undefined; column?: number | undefined };

/** What others ask of the files view. */
export type FileBrowserCommands = {
  openFile(path: string, location?: FileLocation): Promise<void>;
  /** Opens the file that a text names, such as "docs/guide.md:12:3". */
  openFileReference(reference: string): Promise<void>;
  /** Shows the search for files, ready to type. */
  focusSearch(): void;
  openTextSearch(): void;
};
