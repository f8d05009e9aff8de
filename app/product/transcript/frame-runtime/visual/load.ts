import { html } from "./elements.ts";

/** Each library is known by the global that its script defines. */
const LIBRARIES: Record<string, { file: string; global: string; needs?: string }> = {
  gsap: { file: "gsap.js", global: "gsap" },
  motionPath: { file: "motion-path.js", global: "MotionPathPlugin", needs: "gsap" },
  chart: { file: "chart.js", global: "Chart" },
  d3: { file: "d3.js", global: "d3" },
};

const page = window as unknown as Record<string, unknown>;
const loads = new Map<string, Promise<unknown>>();

/** Loads a library that comes with the application, once for the page. */
export function load(key: string): Promise<unknown> {
  const known = loads.get(key);
  if (known) return known;
  const loading = start(key);
  loads.set(key, loading);
  return loading;
}

async function start(key: string): Promise<unknown> {
  if (!Object.hasOwn(LIBRARIES, key)) {
    throw new Error(`Tarn.load: unknown library ${key}; use ${Object.keys(LIBRARIES).join(", ")}`);
  }
  const { file, global, needs } = LIBRARIES[key]!;
  if (needs) await load(needs);
  if (page[global] === undefined) await run(file, key);
  if (needs) (page[LIBRARIES[needs]!.global] as { registerPlugin(plugin: unknown): void }).registerPlugin(page[global]);
  return page[global];
}

function run(file: string, key: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const script = html("script", { src: new URL(file, home).href });
    script.onload = () => resolve();
    script.onerror = () => reject(new Error(`Tarn.load: ${key} failed to load`));
    document.head.append(script);
  });
}

/** Where this script came from, beside which the libraries lie. */
const home = (document.currentScript as HTMLScriptElement).src;
