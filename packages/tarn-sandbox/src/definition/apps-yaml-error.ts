/** Refuses an apps file. Its message is the whole sentence that the person or the agent reads. */
export class AppsYamlError extends Error {
  override readonly name = "AppsYamlError";
}
