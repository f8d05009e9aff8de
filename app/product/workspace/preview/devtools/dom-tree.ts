import { computed, ref, shallowReactive, shallowRef } from "vue";
import { z } from "zod";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { PreviewTab } from "../host/preview-tab.ts";

const nodeSchema = z.object({
  uid: z.string(),
  tag: z.string(),
  id: z.string(),
  classList: z.array(z.string()),
  attributes: z.record(z.string(), z.string()),
  childCount: z.number(),
  textPreview: z.string().default(""),
});
export type DomNode = z.infer<typeof nodeSchema>;
const loadedNodeSchema = nodeSchema.extend({ children: z.array(nodeSchema) });

export type DomRow = { node: DomNode; depth: number; expandable: boolean; expanded: boolean };

const COMMAND_MS = 8_000;
const ROOT = "root";

/** The elements of a page, of which those are read that the person opens. */
export function useDomTree(tab: PreviewTab) {
  const nodes = shallowReactive(new Map<string, DomNode>());
  const childrenOf = shallowReactive(new Map<string, readonly string[]>());
  const expanded = shallowReactive(new Set<string>());
  const loading = shallowReactive(new Set<string>());
  const error = ref("");
  const selected = shallowRef<string | null>(null);
  /** The changes of the page that the tree was read after. */
  const readAt = ref(0);

  const ask = (command: string, args: Record<string, unknown>) => tab.executeCommand(command, args, COMMAND_MS);

  async function load(uid: string): Promise<DomNode | null> {
    if (loading.has(uid)) return null;
    loading.add(uid);
    try {
      const answer = await ask("browser_dom_node", { uid });
      const { children: all, ...node } = loadedNodeSchema.parse((answer as { node?: unknown }).node);
      // The outlines and pointers over the page are not the app's.
      const children = all.filter(({ id }) => !id.startsWith("__tarn"));
      nodes.set(node.uid, node);
      for (const child of children) nodes.set(child.uid, child);
      childrenOf.set(
        node.uid,
        children.map((child) => child.uid),
      );
      error.value = "";
      return node;
    } catch (reason) {
      error.value = failureMessage(reason, "DOM query failed");
      return null;
    } finally {
      loading.delete(uid);
    }
  }

  async function setExpanded(uid: string, isExpanded: boolean): Promise<void> {
    if (!isExpanded) expanded.delete(uid);
    else if (childrenOf.has(uid) || (await load(uid))) expanded.add(uid);
  }

  /** Reads what is open anew, since the page has changed. */
  async function reload(): Promise<void> {
    readAt.value = tab.state.domMutationCount;
    const open = [ROOT, ...expanded].filter((uid, index, all) => all.indexOf(uid) === index);
    const loaded = await Promise.all(open.map((uid) => load(uid)));
    open.forEach((uid, index) => {
      if (loaded[index]) return;
      expanded.delete(uid);
      childrenOf.delete(uid);
    });
    // An element that has gone is no fault of the tree, as long as there is a page.
    if (loaded[0]) {
      error.value = "";
      expanded.add(ROOT);
    }
  }

  const rows = computed(() => {
    const found: DomRow[] = [];
    const add = (uid: string, depth: number) => {
      const node = nodes.get(uid);
      if (!node) return;
      const isExpanded = expanded.has(uid);
      found.push({ node, depth, expandable: node.childCount > 0, expanded: isExpanded });
      if (isExpanded) for (const child of childrenOf.get(uid) ?? []) add(child, depth + 1);
    };
    add(ROOT, 0);
    return found;
  });

  return {
    rows,
    nodes,
    loading,
    error,
    selected,
    changesSince: computed(() => tab.state.domMutationCount - readAt.value),
    setExpanded,
    reload,
    /** Forgets everything: another page names its elements anew. */
    clear(): void {
      for (const known of [nodes, childrenOf, expanded, loading]) known.clear();
      selected.value = null;
    },
    /** Opens the way to an element, and selects it. */
    async reveal(uid: string, ancestors: readonly string[]): Promise<void> {
      for (const ancestor of ancestors) {
        await load(ancestor);
        expanded.add(ancestor);
      }
      selected.value = uid;
    },
    async html(uid: string): Promise<{ outer: string; inner: string }> {
      return z.object({ outer: z.string(), inner: z.string() }).parse(await ask("browser_dom_html", { uid }));
    },
    async remove(uid: string): Promise<void> {
      await ask("browser_dom_delete", { uid });
      if (selected.value === uid) selected.value = null;
      await reload();
    },
    async setAttribute(uid: string, name: string, value: string): Promise<void> {
      const answer = await ask("browser_dom_set_attribute", { uid, name, value });
      const { attributes, id, classList } = nodeSchema.parse((answer as { node?: unknown }).node);
      nodes.set(uid, { ...nodes.get(uid)!, attributes, id, classList });
    },
    highlight: (uid: string | null) =>
      ask(uid ? "browser_dom_highlight" : "browser_dom_unhighlight", uid ? { uid } : {}).catch(() => {
        // It only helps to find the element.
      }),
  };
}

export type DomTree = ReturnType<typeof useDomTree>;

/** A short selector for people to write on with. */
export function selectorOf({ tag, id, classList }: DomNode): string {
  if (id) return `#${id}`;
  return classList[0] ? `${tag}.${classList[0]}` : tag;
}
