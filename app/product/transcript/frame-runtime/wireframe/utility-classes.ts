import postcss from "postcss";
import { createContext } from "tailwindcss3/lib/lib/setupContextUtils.js";
import processTailwindFeatures from "tailwindcss3/lib/processTailwindFeatures.js";
import resolveConfig from "tailwindcss3/resolveConfig.js";

const LAYERS = "@tailwind base; @tailwind components; @tailwind utilities;";
const config = resolveConfig({ content: [] });

/** The styles of the utility classes in the given markup. */
async function compile(content: string): Promise<string> {
  const setup = (root: postcss.Root) => () => () => createContext(config, [{ content, extension: "html" }], root);
  const plugin = (root: postcss.Root, result: postcss.Result) =>
    processTailwindFeatures.default(setup(root))(root, result);
  return (await postcss([plugin]).process(LAYERS, { from: undefined })).css;
}

/** Keeps the page styled while classes come that it did not have before. Says when it is styled as it is now. */
export function styleUtilityClasses(): () => Promise<void> {
  const style = document.head.appendChild(document.createElement("style"));
  const known = new Set<string>();

  async function update(): Promise<void> {
    const count = known.size;
    for (const element of document.querySelectorAll("[class]")) {
      for (const name of element.classList) known.add(name);
    }
    if (known.size === count && style.textContent) return;
    style.textContent = await compile([...known].join("\n"));
  }

  let latest = update();
  new MutationObserver(() => {
    latest = latest.then(update);
  }).observe(document.documentElement, { subtree: true, childList: true, attributeFilter: ["class"] });
  return async () => {
    // The observer is told of a change when the script that made it has ended.
    await null;
    await latest;
  };
}
