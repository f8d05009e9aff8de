import { toast } from "./toast.ts";

type CopyNotes = { success?: string; failure?: string };

/** Puts a text into the clipboard. A failure is always told, a success when there is a note for it. */
export async function copyText(text: string, { success, failure }: CopyNotes = {}): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    if (failure) toast.error(failure);
    else toast.error("Could not copy", { description: "Select the text and copy it yourself." });
    return false;
  }
  if (success) toast.success(success);
  return true;
}
