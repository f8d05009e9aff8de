/*
 * Evaluates an expression in the page, awaits the value in case it is a promise, and answers with
 * its serialized form.
 */
import { serializeArg } from "../capture/serialized-value.ts";
import { runInPage } from "../core/run-in-page.ts";
import type { Commands } from "./command.ts";

export const evalCommand: Commands = {
  browser_eval: {
    failure: "",
    async run({ expr }) {
      return { value: serializeArg(await runInPage(String(expr ?? ""))) };
    },
  },
};
