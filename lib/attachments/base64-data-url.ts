/** A "data:" address in base64, taken apart. */
export type Base64DataUrl = {
  /** As it stands in the address, without parameters; empty when it names none. */
  mediaType: string;
  /** The base64 text without white space, which need not be valid. */
  payload: string;
};

export function parseBase64DataUrl(url: string): Base64DataUrl | null {
  const match = /^data:([^;,]*)(?:;[^,]*)?;base64,([a-z0-9+/=\s]*)$/i.exec(url);
  return match && { mediaType: match[1]!, payload: match[2]!.replace(/\s+/g, "") };
}

export function base64DataUrl(mediaType: string, content: Buffer): string {
  return `data:${mediaType};base64,${content.toString("base64")}`;
}
