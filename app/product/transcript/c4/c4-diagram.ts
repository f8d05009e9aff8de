type Box = { x: number; y: number; width: number; height: number };

/** A view of a model, laid out: plain data, which can be drawn without the model's toolkit. */
export type C4Diagram = {
  id: string;
  title: string;
  description: string;
  bounds: Box;
  nodes: C4Node[];
  edges: C4Edge[];
};

export type C4Node = Box & {
  id: string;
  title: string;
  kind: string;
  description: string;
  technology: string;
  parent: string | null;
  /** Others stand in it: it is drawn around them. */
  boundary: boolean;
  /** The view that shows it from the inside. */
  navigateTo: string | null;
};

export type C4Edge = {
  id: string;
  source: string;
  target: string;
  label: string;
  points: readonly (readonly [x: number, y: number])[];
  labelBox: Box | null;
  dashed: boolean;
};

export type C4Request = { source: string; partial: boolean; revision: number };
export type C4Reply = { views: C4Diagram[] } | { error: string };
/** What the worker says once it can begin. */
export type C4Ready = { isReady: true };
