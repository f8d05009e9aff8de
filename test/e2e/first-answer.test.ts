/*
 * Takes a new user from the first window to an answer, once for each setup in SETUPS, with a
 * scripted model server behind it. The answer has to show in the thread, be the last event in the
 * database and still be there after a reload. At the end the files are searched for the API key,
 * which must not be written anywhere in plain text.
 */
import { spawnSync } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, onTestFinished, test } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { startApplication } from "#test/application.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { sendFirstPrompt } from "#test/first-prompt.ts";
import { describeWith } from "#test/machine.ts";
import { modelServer } from "#test/model-server.ts";
import { realAgents } from "#test/real-agents.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";

const ANSWER = "Shoes are of leather.";
const KEY = "sk-made-up-0123456789-abcdefghij";

/** What a machine has where only this AI is set up. */
const SETUPS: Record<string, (url: string, agents: { codex: string; claude: string }) => NodeJS.ProcessEnv> = {
  // A setup names just the variables that differ from the unreachable defaults in the test below.
  Codex: (_, { codex }) => ({ TARN_CODEX_BIN: codex }),
  "Claude Code": (_, { claude }) => ({ TARN_CLAUDE_CODE_BIN: claude }),
  "a local model": (url) => ({ TARN_OLLAMA_BASE_URL: `${url}/v1` }),
  "an API key": (url) => ({ OPENAI_API_KEY: KEY, TARN_OPENAI_BASE_URL: `${url}/v1` }),
};

describeWith(["Chromium", "Codex and Claude Code", "a Docker engine"], "a new user", () => {
  test.each(Object.entries(SETUPS))("gets from the first window to an answer with %s", async (_, setup) => {
    // Whatever else is asked of the model gets "{}", so ANSWER can only come from a request that
    // carries the question.
    const server = await modelServer(({ body }) => ({
      text: JSON.stringify(body).includes("What are shoes made of?") ? ANSWER : "{}",
    }));
    const agents = await realAgents(server.url);
    const folder = await temporaryFolder();
    await writeFile(join(folder, "shoes.txt"), "leather\n");
    // Without these, an AI that is installed or running on the test machine could answer in place
    // of the one being tested.
    const nowhere = {
      TARN_CODEX_BIN: "/none",
      TARN_CLAUDE_CODE_BIN: "/none",
      TARN_OLLAMA_BASE_URL: "http://[::1]:9/v1",
    };
    const env = { HOME: agents.home, DBUS_SESSION_BUS_ADDRESS: "unix:path=/none", ...nowhere };
    // The setup is spread last so that it wins: with Codex, TARN_CODEX_BIN changes from "/none" to
    // the real path, while the other two stay unreachable.
    const application = await startApplication({ env: { ...env, ...setup(server.url, agents) } });
    onTestFinished(async () => {
      await application.end();
      await removeContainersOf(application.dataDir);
    });
    const page = await sendFirstPrompt(application, folder, "What are shoes made of?");
    await expect.poll(() => page.url()).toMatch(/#\/thread\/[\da-f-]{36}$/);
    await page.getByTestId("thread-content").getByText(ANSWER).waitFor();

    // What the thread shows when it is opened again comes from disk.
    await expect
      .poll(() => lastEvent(application.dataDir))
      .toMatchObject({ data: { result: { finalMessage: ANSWER } } });
    await page.reload();
    await page.getByTestId("thread-content").getByText(ANSWER).waitFor();
    // Prints the names of files that hold the key: -a also looks into binary files such as the
    // database, and -F takes the key literally. KEY is handed in by the "an API key" setup alone,
    // so the search matters there.
    const { stdout } = spawnSync("grep", ["-rlaF", KEY, dirname(application.dataDir)], { encoding: "utf8" });
    expect(stdout).toBe("");
  });
});

function lastEvent(dataDir: string): TarnEvent | null {
  const database = new DatabaseSync(join(dataDir, "controller/local.sqlite"), { readOnly: true });
  try {
    // The highest rowid is the row inserted last. Before there is one the function gives null,
    // which matches nothing, so the caller's poll asks again.
    const row = database.prepare("SELECT event_json FROM run_events ORDER BY rowid DESC LIMIT 1").get();
    return row ? JSON.parse(row["event_json"] as string) : null;
  } finally {
    database.close();
  }
}
