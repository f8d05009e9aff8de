/** Inserts the scripts where the page's body ends, or at its end. What stands between is kept to the byte. */
export function withArtifactRuntime(html: Buffer, scripts: readonly string[]): Buffer {
  const added = scripts.map((script) => `<script>${script}</script>`).join("");
  const place = bodyEnd(html);
  return Buffer.concat([html.subarray(0, place), Buffer.from(added), html.subarray(place)]);
}

/**
 * Where the last closing body tag stands, when only comments and the end of the document follow it. One in the middle may
 * be a text within a script.
 */
function bodyEnd(html: Buffer): number {
  // One character for each byte, whatever the page's encoding.
  let rest = html.toString("latin1").trimEnd();
  for (;;) {
    const [tag, name] = /<\/(body|html)\s{0,99}>$/i.exec(rest.slice(-110)) ?? [];
    if (name?.toLowerCase() === "body") return rest.length - tag!.length;
    const start = tag ? rest.length - tag.length : rest.endsWith("-->") ? rest.lastIndexOf("<!--") : -1;
    if (start < 0) return html.length;
    rest = rest.slice(0, start).trimEnd();
  }
}
