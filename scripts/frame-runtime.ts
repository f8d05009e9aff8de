// Builds what documents in sandboxed frames load from the application: they get nothing from outside.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type Plugin as BundlePlugin, rolldown } from "rolldown";
import type { Plugin } from "vite";
import { FRAME_RUNTIME_PATH } from "../shared/transcript/frame-runtime.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const sources = join(root, "app/product/transcript/frame-runtime");
const packageFile = (path: string) => join(root, "node_modules", path);
/**
 * Gives back a function, so a file is read when it is asked for and not when this module loads.
 */
const copy = (path: string) => () => readFile(packageFile(path));

/**
 * The keys are folders of the icon package, the values the names of the fonts in them: `bold`
 * leads to `bold/Phosphor-Bold.woff2`.
 */
const ICON_WEIGHTS = { regular: "Phosphor", bold: "Phosphor-Bold", fill: "Phosphor-Fill", duotone: "Phosphor-Duotone" };

/** By name. */
const files: Record<string, () => Promise<string | Buffer>> = {
  "wireframe-1.js": () => bundle("wireframe/main.ts"),
  "wireframe-1.css": async () => {
    const icons = Object.keys(ICON_WEIGHTS).map((weight) =>
      readFile(packageFile(`@phosphor-icons/web/src/${weight}/style.css`), "utf8"),
    );
    // The wireframe's own styles come last, so that they win over the icons' rules where both are
    // equally specific.
    const styles = await Promise.all([...icons, readFile(join(sources, "wireframe/wireframe.css"), "utf8")]);
    // Chromium takes the first format, which is the only one that comes along.
    return styles.join("\n").replace(/,\s*url\("[^"]+"\) format\("(?:woff|truetype|svg)"\)/g, "");
  },
  ...Object.fromEntries(
    Object.entries(ICON_WEIGHTS).map(([weight, name]) => [
      `${name}.woff2`,
      copy(`@phosphor-icons/web/src/${weight}/${name}.woff2`),
    ]),
  ),
  "visual-1.js": () => bundle("visual/main.ts"),
  "visual-1.css": () => readFile(join(sources, "visual/visual.css")),
  "sans.woff2": copy(
    "@fontsource-variable/atkinson-hyperlegible-next/files/atkinson-hyperlegible-next-latin-wght-normal.woff2",
  ),
  "serif.woff2": copy("@fontsource-variable/literata/files/literata-latin-opsz-normal.woff2"),
  "mono.woff2": copy("@fontsource/commit-mono/files/commit-mono-latin-400-normal.woff2"),
  "gsap.js": copy("gsap/dist/gsap.min.js"),
  "motion-path.js": copy("gsap/dist/MotionPathPlugin.min.js"),
  "chart.js": copy("chart.js/dist/chart.umd.min.js"),
  "d3.js": copy("d3/dist/d3.min.js"),
};

/** With a worker of this name, the compiler of the utility classes says nothing on the console. */
const PROCESS = 'const process = { env: { NODE_ENV: "production", JEST_WORKER_ID: "1" } };';

/**
 * Makes one script that runs by itself, with all its imports inside. Nothing is kept between
 * calls: each one bundles anew.
 */
async function bundle(entry: string): Promise<string> {
  const bundler = await rolldown({
    input: join(sources, entry),
    platform: "browser",
    tsconfig: false,
    logLevel: "silent",
    plugins: [withoutNode()],
    transform: { define: { __dirname: '""' } },
  });
  // The intro stands inside the function that wraps the bundle, so `process` doesn't become a
  // global of the document.
  const { output } = await bundler.generate({ format: "iife", minify: true, intro: PROCESS });
  await bundler.close();
  return output[0].code;
}

/** The compiler of the utility classes asks Node for one file, and for the rest only where it is not used. */
function withoutNode(): BundlePlugin {
  // The text of modules that stand in for Node's. Names that `named` knows but that are missing
  // here, such as `crypto`, become an empty object in `load`.
  const modules: Record<string, () => Promise<string>> = {
    fs: async () => {
      const base = await readFile(packageFile("tailwindcss3/lib/css/preflight.css"), "utf8");
      return `module.exports = { readFileSync: () => ${JSON.stringify(base)} };`;
    },
    // Empty paths are enough, because `readFileSync` above ignores its arguments.
    path: async () => "module.exports = { join: () => '', resolve: () => '' };",
  };
  // Matches whole names only, with or without the prefix: `node:fs` and `fs` both end as `fs`,
  // while `./path` is left to the bundler.
  const named = /^(?:node:)?(fs|path|url|crypto|source-map-js)$/;
  return {
    name: "without-node",
    // By convention the null character marks a module that is no file, so that other plugins leave
    // it alone. Null hands any other name on.
    resolveId: (id) => (named.test(id) ? `\0${named.exec(id)![1]}` : null),
    async load(id) {
      // Both tests are needed: the first looks at the name behind the mark, the second makes sure
      // that there is a mark.
      if (!named.test(id.slice(1)) || !id.startsWith("\0")) return null;
      return { code: (await modules[id.slice(1)]?.()) ?? "module.exports = {};", moduleType: "js" };
    },
  };
}

/**
 * Offers the same files in two ways: a build writes them out as assets, and the development server
 * answers requests for them under the same path.
 */
export function frameRuntime(): Plugin {
  return {
    name: "frame-runtime",
    async generateBundle() {
      // Vite calls this for each environment that it builds, and only the window's output should
      // hold the files.
      if (this.environment.name !== "client") return;
      // A `fileName` is kept as it is, without a hash, so that documents can name the files. It
      // must be relative, hence the path without its leading slash.
      await Promise.all(
        Object.entries(files).map(async ([name, source]) =>
          this.emitFile({ type: "asset", fileName: FRAME_RUNTIME_PATH.slice(1) + name, source: await source() }),
        ),
      );
    },
    configureServer({ middlewares }) {
      middlewares.use(FRAME_RUNTIME_PATH, async (request, response, next) => {
        // The server has already taken the mounted path off: `/gsap.js?v=2` arrives here and
        // becomes `gsap.js`.
        const name = request.url!.slice(1).split("?")[0]!;
        // Looks at own keys only, so that a name like `constructor` goes on to the next handler
        // instead of finding something inherited.
        if (!Object.hasOwn(files, name)) return next();
        const type = name.endsWith(".js") ? "text/javascript" : name.endsWith(".css") ? "text/css" : "font/woff2";
        response.setHeader("content-type", type);
        // A sandboxed frame without an origin of its own counts as foreign to the server, and
        // browsers load fonts across origins only with this header.
        response.setHeader("access-control-allow-origin", "*");
        // Scripts are bundled for each request, so a reload shows changed sources.
        response.end(await files[name]!());
      });
    },
  };
}
