import { isMap, isScalar, isSeq, LineCounter, type Node } from "yaml";
import { parseYaml } from "./yaml-document.ts";

type Step = { name: string; key: Node; node: Node | null };

/**
 * The line in which a setting stands that a message names, such as `apps.web.routes[0].path`. One that is missing counts
 * as standing where it belongs. Null for a text without any of it.
 */
export function settingLine(text: string, setting: string): number | null {
  const lines = new LineCounter();
  let node = parseYaml(text, lines).contents as Node | null;
  let rest = oneSpelling(setting);
  let found: Node | null = null;
  while (rest !== "") {
    const step = stepsInto(node)
      .filter(({ name }) => rest.startsWith(name) && /^(?:$|[.[\]])/.test(rest.slice(name.length)))
      .reduce<Step | null>(
        (longest, next) => (longest && longest.name.length >= next.name.length ? longest : next),
        null,
      );
    if (!step) break;
    found = step.key;
    node = step.node;
    rest = rest.slice(step.name.length).replace(/^\]?[.[]?/, "");
  }
  return found?.range ? lines.linePos(found.range[0]).line : null;
}

function stepsInto(node: Node | null): Step[] {
  if (isMap(node))
    return node.items.flatMap(({ key, value }) =>
      isScalar(key) ? { name: oneSpelling(key.source ?? ""), key, node: value as Node | null } : [],
    );
  if (!isSeq(node)) return [];
  return (node.items as Node[]).flatMap((item, index) => {
    const byPlace = { name: String(index), key: item, node: item };
    // Lists of names are named by their items.
    return isScalar(item) && item.source ? [byPlace, { ...byPlace, name: item.source }] : byPlace;
  });
}

/** Several settings may be written with "_" as well as with a capital letter. */
function oneSpelling(name: string): string {
  return name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
}
