/*
 * Feeds fixed model replies through the generator and compares either the command or the failure's
 * message with one expected string.
 */
import { expect, test } from "vitest";
import { generateShellCommand } from "./generate-shell-command.ts";

const NOT_VALID = "The model did not return a valid shell command.";

// The fenced reply is not bare JSON, the second key breaks the strict schema, and `\\r` becomes a
// carriage return once parsed.
test.each([
  ['{"command":" ls -la\\n"}', "ls -la"],
  ['{"command":null}', "The model could not generate a shell command. Try a more specific request."],
  ['```json\n{"command":"ls"}\n```', NOT_VALID],
  ['{"command":"ls","why":"to see"}', NOT_VALID],
  ['{"command":"ls\\rrm -r x"}', NOT_VALID],
  ['{"command":" "}', NOT_VALID],
  ["ls", NOT_VALID],
])("%s gives: %s", async (text, result) => {
  const endpoint = { provider: "", modelId: "", complete: async () => ({ text }) };
  const command = generateShellCommand(endpoint, "Show the files", new AbortController().signal);
  expect(await command.catch((error) => error.message)).toBe(result);
});
