/** A diagram as an agent describes it. Every field may be missing. */
export type DiagramSpec = Partial<DiagramView> & {
  title?: string;
  groups?: { id: string; label?: string }[];
  nodes?: DiagramNode[];
  views?: DiagramView[];
  viewsLabel?: string;
  legend?: { tone?: string; label?: string; dashed?: boolean }[];
  /** How long a step stays while the diagram plays, in milliseconds. */
  interval?: number;
};

type DiagramView = {
  label?: string;
  summary?: string;
  edges?: DiagramEdge[];
  steps?: DiagramStep[];
  nodes?: Record<string, Partial<DiagramNode>>;
};

export type DiagramNode = {
  id: string;
  label?: string;
  group?: string;
  col?: number;
  row?: number;
  detail?: string;
  sub?: string;
  tone?: string;
  strong?: boolean;
  ghost?: boolean;
  mono?: boolean;
  hidden?: boolean;
};

export type DiagramEdge = {
  from?: string;
  to?: string;
  via?: string[];
  label?: string;
  tone?: string;
  dashed?: boolean;
};

export type DiagramStep = DiagramEdge & { text?: string; focus?: string[] };

/** What one view of the diagram shows. */
export function viewOf(spec: DiagramSpec, index: number) {
  const view = spec.views?.[index] ?? {};
  const nodes = (spec.nodes ?? []).map((node) => ({ ...node, ...view.nodes?.[node.id] }));
  return {
    label: view.label ?? "",
    summary: view.summary ?? spec.summary ?? "",
    edges: view.edges ?? spec.edges ?? [],
    steps: view.steps ?? spec.steps ?? [],
    nodes: nodes.filter(({ hidden }) => !hidden),
  };
}
