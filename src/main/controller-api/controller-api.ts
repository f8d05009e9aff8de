/*
 * Builds the object through which main talks to the controller. A window's request runs through
 * one path: its conversion picks the operation and may reshape the input, the worker is asked, and
 * the answer is checked by a schema or turned into the window's shape. Main's own members and the
 * settings use the same ask function, so limits and error texts are the same for all.
 */
import { z } from "zod";
import { noReply } from "#ipc/envelope.ts";
import { type CheckedRequest, type OperationReply, operations } from "#ipc/operations.ts";
import type { WorkerClient } from "../controller-client/worker-client.ts";
import { WorkerRequestError } from "../controller-client/worker-request-error.ts";
import { type About, defaultAbout } from "./about.ts";
import { askController } from "./ask-controller.ts";
import { conversionOf, type ForwardedOperation, forwardedNames } from "./forwarded-operations.ts";
import { createMainMembers } from "./main-members.ts";
import { workerProject } from "./project-records.ts";
import { createShapedSettings } from "./shaped-settings.ts";

type ForwardedMembers = {
  [Name in ForwardedOperation]: (request: CheckedRequest<Name>) => Promise<OperationReply<Name>>;
};

/**
 * Everything that main asks of the controller: a member for each window operation that the controller answers, under
 * the operation's name, and the members that main has for itself.
 */
export type ControllerApi = ForwardedMembers &
  ReturnType<typeof createMainMembers> &
  ReturnType<typeof createShapedSettings>;

export function createControllerApi(
  worker: Pick<WorkerClient, "request" | "send" | "close">,
  about: About = defaultAbout(),
): ControllerApi {
  const ask = askController(worker);
  const surroundings = {
    about,
    // Asks anew on each call, so names are current, and a conversion that needs no projects costs
    // no second request.
    async projects() {
      const projects = await ask("listProjects", {}, z.array(workerProject));
      return new Map(projects.map((project) => [project.id, project]));
    },
  };

  const forward = async (name: ForwardedOperation, request: object): Promise<unknown> => {
    const { operation, input, reply, threadNotFound } = conversionOf(name);
    // The conversion takes the place of a schema, so a mismatch found inside it is reported with
    // the operation's name too.
    const answer = reply ? { parse: (value: unknown) => reply(value, request, surroundings) } : answerSchema(name);
    try {
      return await ask(operation, input ? input(request, surroundings) : request, answer);
    } catch (error) {
      // Compared with undefined, because null is itself a valid reply for a missing thread.
      if (threadNotFound !== undefined && isMissingThread(error)) return threadNotFound;
      throw error;
    }
  };
  const forwarded = Object.fromEntries(
    forwardedNames.map((name) => [name, (request: object) => forward(name, request)]),
  ) as ForwardedMembers;

  const main = createMainMembers(ask, worker);
  // Where names coincide, the later spread wins.
  return { ...forwarded, ...main, ...createShapedSettings(main, ask) };
}

/** An operation that answers nothing only waits for the controller, whatever that answers. */
function answerSchema(name: ForwardedOperation): { parse(value: unknown): unknown } {
  const { reply } = operations[name];
  return reply === noReply ? { parse: () => null } : reply;
}

function isMissingThread(error: unknown): boolean {
  return error instanceof WorkerRequestError && error.message === "Thread not found.";
}
