import { BLOCK_SEPARATOR } from "./separate-block.ts";

/** The parts of an agent's instructions, of which many begin with a heading of their own. */
export function promptSections(instructions: string): string[] {
  return instructions.split(BLOCK_SEPARATOR).flatMap((block) => block.split(/\n\n(?=[A-Z][^\n]*:\n)/));
}
