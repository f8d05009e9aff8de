/** The build step that puts a file into an image which is built without a folder beside its Dockerfile. */
export function embeddedFile(content: string, path: string): string {
  const folder = path.slice(0, path.lastIndexOf("/"));
  return `RUN mkdir -p ${folder} && printf %s ${Buffer.from(content).toString("base64")} | base64 -d >${path}`;
}
