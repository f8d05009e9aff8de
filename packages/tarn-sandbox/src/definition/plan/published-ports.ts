/** How many ports of a sandbox can be reached from this machine. */
export const MAX_PUBLISHED_PORTS = 20;
export const HIGHEST_PORT = 65_535;

export function isPort(port: number): boolean {
  return Number.isInteger(port) && port >= 1 && port <= HIGHEST_PORT;
}
