import type { Log } from "#lib/log.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import type { Controller } from "../facade/controller.ts";

const FIRST_MS = 60_000;
const EVERY_MS = 3_600_000;

type Upkept = Pick<Controller, "admit" | "isClosing" | "mcp" | "mcpServers" | "mcpSignIns" | "registerCloser">;

/** Keeps the known tools of outside MCP servers fresh, and lets none of these servers hold up the controller's close. */
export function keepUpMcp(controller: Upkept, log: Log): void {
  const { mcp, mcpServers, mcpSignIns } = controller;
  let isSweeping = false;
  const sweep = async () => {
    if (isSweeping || controller.isClosing) return;
    isSweeping = true;
    try {
      await controller.admit(() => mcp.refreshStaleCatalogs());
    } catch (error) {
      log("The MCP tool catalog sweep failed.", error);
    }
    isSweeping = false;
  };
  // Not as soon as a laptop wakes: its network comes and goes then, and a sign-in is lost for good when the answer to its
  // renewal is.
  const first = new TimeLimit(FIRST_MS, sweep).unref();
  const hourly = new TimeLimit(EVERY_MS, () => {
    hourly.restart();
    void sweep();
  }).unref();
  controller.registerCloser("mcp-catalog-sweep", () => {
    first.stop();
    hourly.stop();
  });
  controller.registerCloser("mcp-oauth", () => mcpSignIns.close());
  controller.registerCloser("mcp-servers", () => mcpServers.close());
}
