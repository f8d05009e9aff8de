import { askOn } from "../../src/platform/loopback/question-socket.ts";
import type { TestRequest } from "../../src/platform/loopback/test-socket.ts";

/** Does on a running application's test socket what a person does outside of its pages. */
export async function onDesktop<Answer = null>(socketPath: string, request: TestRequest): Promise<Answer> {
  return (await askOn(socketPath, request)) as Answer;
}
