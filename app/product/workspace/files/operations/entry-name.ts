import { workspaceMutationPathSchema } from "#shared/workspace/paths.ts";

export const joinPath = (folder: string, name: string): string => (folder === "" ? name : `${folder}/${name}`);

/** What is wrong with a name for a file or folder; null when it can be used. */
export function nameFault(name: string): string | null {
  if (name === "") return "Enter a name.";
  if (name.includes("/")) return "A name has no slash. Make the folder first.";
  if (!workspaceMutationPathSchema.safeParse(name).success) return "This name can’t be used.";
  return new TextEncoder().encode(name).length > 255 ? "This name is too long." : null;
}
