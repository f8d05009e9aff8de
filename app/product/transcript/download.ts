/** Saves what the page made as a file. */
export function downloadBlob(data: BlobPart, fileName: string, type: string): void {
  const href = URL.createObjectURL(new Blob([data], { type }));
  Object.assign(document.createElement("a"), { href, download: fileName }).click();
  setTimeout(() => URL.revokeObjectURL(href), 1_000);
}
