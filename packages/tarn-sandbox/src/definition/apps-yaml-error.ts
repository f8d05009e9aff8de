/** Refuses an apps file. Its message is the whole sentence that the person or the agent reads. */
export class AppsYamlError extends Error {
  override readonly name = "AppsYamlError";
  /** The setting that is at fault, so that its line can be told; empty when it is the whole file. */
  readonly setting: string;

  constructor(message: string, setting = /^[^\s:]*/.exec(message)![0]) {
    super(message);
    this.setting = setting;
  }
}
