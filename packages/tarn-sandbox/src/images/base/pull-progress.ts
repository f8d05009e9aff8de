const LAYER = /^([0-9a-f]{12}): (.+)$/;
/** By how far a layer is; what else is said of one means that it is still coming. */
const DONE: [RegExp, number][] = [
  [/^(Pull complete|Already exists)/, 2],
  [/^Download complete/, 1],
];

/** Tells how far a download is. Gives what takes the lines of its output. */
export function pullProgress(tell: (label: string) => void): (line: string) => void {
  const layers = new Map<string, number>();
  let told = "";
  const show = () => {
    const states = [...layers.values()];
    const arrived = states.filter((state) => state > 0).length;
    const unpacked = states.filter((state) => state > 1).length;
    const label =
      states.length === 0
        ? "Downloading the sandbox image"
        : arrived < states.length
          ? `Downloading the sandbox image (${arrived} of ${states.length} layers)`
          : `Unpacking the sandbox image (${unpacked} of ${states.length} layers)`;
    if (label !== told) tell(label);
    told = label;
  };
  show();
  return (line) => {
    const [, id, status] = LAYER.exec(line) ?? [];
    if (!id || !status) return;
    const state = DONE.find(([pattern]) => pattern.test(status))?.[1] ?? 0;
    layers.set(id, Math.max(state, layers.get(id) ?? 0));
    show();
  };
}
