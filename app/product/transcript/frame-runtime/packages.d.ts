// What documents in frames are built from comes without types of its own.
declare module "alpinejs" {
  // Members beyond the two hooks are unknown, so code that reads one has to narrow it first.
  export type AlpineComponent = { init?(): void; destroy?(): void } & Record<string, unknown>;
  type Alpine = {
    plugin(plugin: (alpine: Alpine) => void): void;
    // biome-ignore lint/suspicious/noExplicitAny: markup calls these with whatever it has
    data(name: string, create: (...args: any[]) => object): void;
    /**
     * The key pairs an old element with its new one, so that it is kept and not replaced; null or
     * undefined means that it has none.
     */
    morph(from: Element, to: string, options: { key(element: Element): string | null | undefined }): void;
    nextTick(then: () => void): void;
    start(): void;
  };
  const alpine: Alpine;
  export default alpine;
}
/**
 * The import stands inside the block for a reason: at the top level it would make the whole file a
 * module, and these declarations would then extend packages instead of declaring them.
 */
declare module "@alpinejs/collapse" {
  import type alpine from "alpinejs";

  const plugin: (to: typeof alpine) => void;
  export default plugin;
}
declare module "@alpinejs/focus" {
  import type alpine from "alpinejs";

  const plugin: (to: typeof alpine) => void;
  export default plugin;
}
declare module "@alpinejs/morph" {
  import type alpine from "alpinejs";

  const plugin: (to: typeof alpine) => void;
  export default plugin;
}

declare module "tailwindcss3/resolveConfig.js" {
  export default function resolveConfig(config: object): object;
}
/**
 * A path inside Tailwind and not its public interface. TypeScript takes these signatures at their
 * word, so they have to be compared by hand when the package changes.
 */
declare module "tailwindcss3/lib/lib/setupContextUtils.js" {
  import type { Root } from "postcss";
  export function createContext(config: object, changed: { content: string; extension: string }[], root: Root): object;
}
declare module "tailwindcss3/lib/processTailwindFeatures.js" {
  import type { Result, Root } from "postcss";

  const processTailwindFeatures: {
    /**
     * Takes a function that makes the function which returns the context. The promise carries no
     * value, because the given root is changed in place.
     */
    default(setup: () => () => object): (root: Root, result: Result) => Promise<void>;
  };
  export default processTailwindFeatures;
}
