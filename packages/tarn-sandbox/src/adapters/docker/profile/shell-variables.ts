import { shellQuote } from "../../../definition/service-health.ts";

/** Shell text that sets variables, a list as an array. What it sets is at hand for the script that follows it. */
export function shellVariables(variables: Readonly<Record<string, string | readonly string[]>>): string {
  return Object.entries(variables)
    .map(([name, value]) => `${name}=${typeof value === "string" ? shellQuote(value) : arrayOf(value)}\n`)
    .join("");
}

function arrayOf(words: readonly string[]): string {
  return `(${words.map(shellQuote).join(" ")})`;
}
