/** The address at which a published artifact can be seen. */
export function webArtifactResult(rawName: string, result: string): { viewUrl: string } | null {
  const name = rawName.toLowerCase();
  // The names with underscores may stand anywhere in the tool's name, as after a server's prefix.
  if (!/create_web_artifact|publish_web_artifact/.test(name) && name !== "createwebartifact") return null;
  if (!/"status"\s*:\s*"(?:ok|created|updated)"|"success"\s*:\s*true/.test(result)) return null;
  const [, viewUrl] = /"viewUrl"\s*:\s*"([^"\\]+)"/.exec(result) ?? [];
  // A scheme other than http(s) needs "/a/" directly after the host.
  return viewUrl && /^(?:https?:\/\/|[a-z][a-z\d+.-]*:\/\/[^/]*\/a\/)/i.test(viewUrl) ? { viewUrl } : null;
}
