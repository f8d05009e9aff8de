/*
 * Sets up Vite for a site of several plain HTML pages that share a header and a footer. A small
 * plugin puts the shared parts into each page as Vite transforms it, and the build takes the root
 * page and those one folder down as its inputs.
 */
import { globSync, readFileSync } from "node:fs";
import { defineConfig, loadEnv } from "vite";

/** Puts src/NAME.html where a page says <!-- NAME -->, and marks the link to the page itself. */
const sharedParts = {
  name: "shared-parts",
  transformIndexHtml: {
    order: "pre",
    // The parts go in first, so that links inside them can be marked too. For the path
    // /about/index.html, the link to /about/ gets aria-current.
    handler: (html, { path }) =>
      html
        .replace(/<!-- (header|footer) -->/g, (_, name) => readFileSync(`src/${name}.html`, "utf8"))
        .replaceAll(`<a href="${path.replace("index.html", "")}">`, (link) =>
          link.replace(">", ' aria-current="page">'),
        ),
  },
  // The shared parts are read from disk and are no modules that Vite could swap, so a changed HTML
  // file reloads the whole page.
  handleHotUpdate: ({ file, server }) => {
    if (file.endsWith(".html")) server.ws.send({ type: "full-reload" });
  },
};

export default defineConfig(({ mode }) => {
  const env = loadEnv(mode, ".", "");
  return {
    appType: "mpa",
    plugins: [sharedParts],
    build: { rolldownOptions: { input: ["index.html", ...globSync("*/index.html", { exclude: ["dist"] })] } },
    server: {
      host: "0.0.0.0",
      port: Number(env.PORT || 3090),
      strictPort: true,
      allowedHosts: env.VITE_ALLOWED_HOSTS?.split(",").filter(Boolean) ?? [],
    },
  };
});
