import { toast } from "#kit/toast.ts";
import { failureMessage } from "../shell/base/status/failure-message.ts";

/** Saves what the page made as a file. */
export function downloadBlob(data: BlobPart, fileName: string, type: string): void {
  const href = URL.createObjectURL(new Blob([data], { type }));
  Object.assign(document.createElement("a"), { href, download: fileName }).click();
  setTimeout(() => URL.revokeObjectURL(href), 1_000);
}

/** Saves what the application serves at an address. Windows follow no link to a file, but store what their page has. */
export async function downloadServed(address: string, fileName: string): Promise<void> {
  try {
    const response = await fetch(address);
    if (!response.ok) throw new Error(await response.text());
    const [, given] = /filename="(.+)"/.exec(response.headers.get("content-disposition") ?? "") ?? [];
    downloadBlob(await response.blob(), given ?? fileName, response.headers.get("content-type") ?? "");
  } catch (error) {
    toast.error(failureMessage(error, "Could not download the file."));
  }
}
