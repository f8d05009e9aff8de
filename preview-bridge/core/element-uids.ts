const uids = new WeakMap<Element, string>();
const elements = new Map<string, WeakRef<Element>>();
const forgotten = new FinalizationRegistry<string>((uid) => elements.delete(uid));

/** The name under which the window knows the element as long as this document lives. */
export function uidFor(element: Element): string {
  if (element === document.documentElement) return "root";
  const known = uids.get(element);
  if (known !== undefined) return known;
  const uid = `e${++count}`;
  uids.set(element, uid);
  elements.set(uid, new WeakRef(element));
  forgotten.register(element, uid);
  return uid;
}
let count = 0;

/** Null for an element that has left the document. */
export function elementForUid(uid: unknown): Element | null {
  if (uid === "root") return document.documentElement;
  const element = elements.get(String(uid))?.deref();
  return element?.isConnected ? element : null;
}
