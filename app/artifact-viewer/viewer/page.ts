/** What the page was made with. */
export type ViewerConfig = { slug: string; revision: string; threadHref: string; reviewToken: string };

/** An element of the page by its id. */
export const part = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;

export const config = JSON.parse(part("artifact-config").textContent) as ViewerConfig;

type Props<Kind extends HTMLElement> = Partial<Omit<Kind, "style" | "children">>;

/** Texts enter the page as texts. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  props: Props<HTMLElementTagNameMap[Tag]> = {},
  ...inside: (Node | string | null)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), props);
  element.append(...inside.filter((child) => child !== null));
  return element;
}

export const button = (text: string, onclick: () => void, className = "small") =>
  make("button", { type: "button", className, onclick }, text);

/** The viewer of a revision, or of the newest one. */
export function viewerAddress(revision?: string): string {
  const query = new URLSearchParams(location.search);
  if (revision) query.set("revision", revision);
  else query.delete("revision");
  return `${location.pathname}${query.size > 0 ? `?${query}` : ""}`;
}

export const momentText = (iso: string) =>
  new Date(iso).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
