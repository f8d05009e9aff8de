import { Refusal } from "#shared/refusal.ts";

/** A page path, or a change of the tree of pages, that the wiki does not take. */
export class WikiHierarchyError extends Refusal {}
