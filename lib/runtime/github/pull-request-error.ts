/** GitHub refused a request about a pull request. */
export class PullRequestError extends Error {
  override readonly name = "PullRequestError";
  readonly statusCode: number;

  constructor(stage: string, { status, statusText }: Pick<Response, "status" | "statusText">, body = "") {
    const detail = body.trim();
    super(`${stage} failed (${status} ${statusText})${detail && `: ${detail}`}`);
    this.statusCode = status || 502;
  }
}
