/** Somebody wants to see a log. Each wish is an object of its own, so that the same log can be asked for again. */
export type LogRequest = { readonly key: string };
