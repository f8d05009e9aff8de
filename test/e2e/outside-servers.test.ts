/*
 * Checks that an agent in a sandboxed thread can use three servers at once: a local one with a
 * sealed key, a remote one behind OAuth, and one that the project names in .mcp.json. The scripted
 * model calls one tool of each, and the results show which credentials arrived. Beside the test,
 * `keepKeychain` answers the controller's requests to seal and to unlock credentials. At the end
 * the disk and the prompts are searched for the key in plain text.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { hostRequestMessage } from "#ipc/host-messages.ts";
import type { McpConnectResult, ProjectMcpView } from "#ipc/mcp.ts";
import type { RunningController } from "#test/controller.ts";
import { controllerWithAgents } from "#test/controller-with-agents.ts";
import { Conversation } from "#test/conversation.ts";
import { removeContainersOf } from "#test/docker-engine.ts";
import { describeWith } from "#test/machine.ts";
import { startMcpProvider } from "#test/mcp-provider.ts";

/**
 * One script serves as both local servers; its argument is the name of the tool that it offers.
 */
const SERVER = join(import.meta.dirname, "../support/local-mcp-server.ts");
const ENGINES = {
  Codex: "codex:gpt-5.5",
  "Claude Code": "claude-code:sonnet",
};

describeWith(["Codex and Claude Code", "a Docker engine"], "a thread with a copy of its own", () => {
  test.each(Object.entries(ENGINES))(
    "lets %s use the servers of the person and of the project",
    async (_, engineId) => {
      const provider = await startMcpProvider();
      const { controller, dataDir, folder, projectId, server } = await controllerWithAgents([
        { tools: [{ tool: "find_hats" }] },
        { tools: [{ tool: "whoami" }] },
        { tools: [{ tool: "find_shoes" }] },
        { text: "Done." },
      ]);
      onTestFinished(async () => {
        await controller.kill();
        await removeContainersOf(dataDir);
      });
      // Not awaited, because it goes on until the controller closes. It has to listen before the
      // requests below lead to a credential being sealed or unlocked.
      void keepKeychain(controller);

      // New for each run, so that a find in the search at the end can only come from this test.
      const key = `made-up-${randomUUID()}`;
      // The key goes in sealed, and only the name of its variable is given in the open.
      const hats = await controller.request<McpConnectResult>("createCustomMcp", {
        kind: "local",
        name: "Hats",
        command: [process.execPath, SERVER, "find_hats"],
        ciphertext: sealed(JSON.stringify({ kind: "local", environment: { SHOP_KEY: key } })),
        envNames: ["SHOP_KEY"],
      });
      expect(hats.test).toEqual({ ok: true, toolCount: 1 });

      // Each use finds the token expired.
      provider.lifetime = 1;
      const { flowId, url } = await controller.request<{ flowId: string; url: string }>("startMcpOAuth", {
        custom: { name: "Acme", mcpServerUrl: provider.mcpUrl },
      });
      // Plays the browser's part of the flow: the address that waits for the provider's answer
      // stands in the link as `redirect_uri`, and gets the flow's id as `state` together with a
      // code. Only then can `awaitMcpOAuth` settle.
      const back = new URL(new URL(url).searchParams.get("redirect_uri")!);
      back.search = new URLSearchParams({ state: flowId, code: "granted" }).toString();
      await fetch(back);
      const acme = await controller.request<McpConnectResult>("awaitMcpOAuth", { flowId });
      expect(acme.test).toEqual({ ok: true, toolCount: 1 });

      const shoes = { command: process.execPath, args: [SERVER, "find_shoes"] };
      await writeFile(join(folder, ".mcp.json"), JSON.stringify({ mcpServers: { Shoes: shoes } }));
      // The approval names the digest that was just read, so the file has to be written before
      // this request.
      const { digest } = await controller.request<ProjectMcpView>("projectMcpServers", { projectId });
      await controller.request("decideProjectMcp", { projectId, digest, approved: true });

      const conversation = new Conversation(controller);
      const { threadId } = conversation;
      const intent = { prompt: "What is there?", engineId, mode: "implementing" };
      const start = { threadId, projectId, place: "sandbox", intent };
      const { firstRun } = await controller.request<{ firstRun: { id: string } }>("startThread", start);
      conversation.follow(firstRun.id);
      await conversation.ended(firstRun.id);
      expect(await conversation.endOf(firstRun.id)).toEqual(["done", null, "Done."]);

      const events = conversation.events(firstRun.id);
      const results = events.flatMap(({ kind, data }) => (kind === "tool.result" ? [JSON.stringify(data)] : []));
      // The local servers tell only how long their key is. The one for hats gets all 44 letters, 8
      // of "made-up-" and 36 of the UUID, and the one for shoes gets 0, so it was not handed the
      // other's key.
      expect(results).toEqual([
        expect.stringContaining(`find_hats with a key of ${key.length} letters`),
        expect.stringContaining("Bearer access-"),
        expect.stringContaining("find_shoes with a key of 0 letters"),
      ]);
      expect(events).toContainEqual({
        kind: "status",
        data: { label: "MCP integrations configured", note: "Acme, Hats, Shoes" },
      });

      await controller.close();
      // `-a` has grep search binary files as text, `-F` takes the key literally, and `-l` prints
      // just the names of files. Empty output means that no file holds the key. The search starts
      // one folder above the data folder, after the controller has closed.
      const { stdout } = spawnSync("grep", ["-rlaF", key, join(dataDir, "..")], { encoding: "utf8" });
      expect([stdout, JSON.stringify(server.prompts).includes(key)]).toEqual(["", false]);
    },
  );
});

/** Answers for main. What stands for the keychain only turns the text around. */
async function keepKeychain(controller: RunningController): Promise<void> {
  try {
    for (;;) {
      const { hostRequest } = hostRequestMessage.parse(await controller.next((message) => "hostRequest" in message));
      const { id } = hostRequest;
      if (hostRequest.type === "sealMcpCredential")
        controller.send({ hostReply: { id, ok: true, ciphertext: sealed(hostRequest.payload) } });
      // A request to seal has been answered above, so it goes back to waiting like whatever else
      // is not an unlock.
      if (hostRequest.type !== "unlockMcpCredential") continue;
      const input = { id: hostRequest.connectionId };
      // The request to unlock brings only the id of the connection, so the sealed text is fetched
      // first and then turned back with the two steps of `sealed` in reverse.
      const { ciphertext } = await controller.request<{ ciphertext: string }>("getMcpCredentialCiphertext", input);
      const credential = turned(Buffer.from(ciphertext, "base64").toString());
      controller.send({ hostReply: { id, ok: true, credential } });
    }
  } catch {
    // The controller has closed.
  }
}

/**
 * "abc" is turned to "cba" and then written in base64 as "Y2Jh".
 */
const sealed = (text: string) => Buffer.from(turned(text)).toString("base64");
/**
 * Its own inverse, so the same function seals and unseals. Spreading splits by code points, which
 * keeps surrogate pairs whole.
 */
const turned = (text: string) => [...text].reverse().join("");
