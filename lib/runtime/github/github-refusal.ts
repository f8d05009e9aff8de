/** Declines what an agent asked of GitHub, with a sentence by which it can ask better. */
export class GithubRefusal extends Error {
  readonly status: string;

  constructor(status: string, message: string) {
    super(message);
    this.status = status;
  }
}
