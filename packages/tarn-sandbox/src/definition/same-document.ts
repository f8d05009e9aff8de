/** Whether two apps files differ in no more than white space at the ends of their lines and around the whole. */
export function sameYamlDocument(text: string, other: string | null): boolean {
  return other !== null && normalized(text) === normalized(other);
}

function normalized(text: string): string {
  return text
    .split("\n")
    .map((line) => line.trimEnd())
    .join("\n")
    .trim();
}
