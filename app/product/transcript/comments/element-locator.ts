import type { InjectionKey, Ref } from "vue";
import type { CommentLocation } from "#shared/comment-location.ts";

/** The element of a previewed page that a comment is about, as it can be found now. */
export type LocatedElement = {
  /** What came of it, for the person. */
  status: Readonly<Ref<string>>;
  opening: Readonly<Ref<boolean>>;
  showsCapture: Ref<boolean>;
  canLocate: Readonly<Ref<boolean>>;
  locate(): Promise<void>;
  open(): Promise<void>;
};

export type ElementLocator = (location: () => Extract<CommentLocation, { kind: "preview" }>) => LocatedElement;

/** Given by a thread's page whose preview can show the element. */
export const elementLocatorKey: InjectionKey<ElementLocator> = Symbol("tarn.element-locator");
