import type { AppWindow } from "../types.ts";

export type Question = {
  title: string;
  detail?: string | undefined;
  problem?: string | undefined;
  buttons: string[];
  default: number;
  cancel: number;
  /** For a question about a folder: the one that is open, and those in it. */
  path?: string;
  folders?: { name: string; path: string }[];
};

/** The button that was pressed, with the folder that was named; without a button the folder is to be opened. */
export type PageAnswer = { button?: number; path?: string };

const STYLE = `
  :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }
  body { box-sizing: border-box; height: 100vh; margin: 0; padding: 24px; display: flex; flex-direction: column; gap: 12px; }
  h1 { margin: 0; font-size: 17px; }
  p { margin: 0; white-space: pre-wrap; }
  main { flex: 1; min-height: 0; display: flex; flex-direction: column; gap: 12px; overflow: auto; }
  ul { flex: 1; min-height: 0; margin: 0; padding: 4px; overflow: auto; border: 1px solid GrayText; border-radius: 6px; list-style: none; }
  li button { width: 100%; border: 0; background: none; text-align: start; }
  input, button { font: inherit; padding: 6px 12px; }
  footer { display: flex; justify-content: flex-end; gap: 8px; flex-wrap: wrap; }
`;

/** Builds the question in an empty page and waits for the person. Everything enters the page as text. */
const SHOW = `(question, style) => new Promise((resolve) => {
  const make = (tag, props = {}, ...inside) => {
    const element = Object.assign(document.createElement(tag), props);
    element.append(...inside.filter((part) => part !== null));
    return element;
  };
  const input = question.path === undefined ? null
    : make("input", { value: question.path, ariaLabel: "Folder", spellcheck: false });
  const press = (button) => resolve({ button, path: input?.value });
  const buttons = question.buttons.map((label, index) => make("button", { textContent: label, onclick: () => press(index) }));
  const folders = (question.folders ?? []).map(({ name, path }) =>
    make("li", {}, make("button", { textContent: name, onclick: () => resolve({ path }) })));
  document.head.replaceChildren(make("title", { textContent: question.title }), make("style", { textContent: style }));
  document.body.replaceChildren(
    make("main", {},
      make("h1", { textContent: question.title }),
      question.detail ? make("p", { textContent: question.detail }) : null,
      input,
      question.problem ? make("p", { textContent: question.problem, role: "alert" }) : null,
      input ? make("ul", { ariaLabel: "Folders" }, ...folders) : null),
    make("footer", {}, ...buttons));
  document.onkeydown = ({ key }) => {
    if (key === "Escape") press(question.cancel);
    if (key === "Enter" && document.activeElement === input) press(question.default);
  };
  (input ?? buttons[question.default])?.focus();
})`;

/** Null when the person closed the window. */
export async function askInPage(window: AppWindow, question: Question): Promise<PageAnswer | null> {
  window.show(true);
  return window.run<PageAnswer>(`(${SHOW})(${JSON.stringify(question)}, ${JSON.stringify(STYLE)})`).catch(() => null);
}
