/*
 * Bundles the Vue application under app, with relative asset paths so that it loads from any
 * folder.
 */
import tailwindcss from "@tailwindcss/vite";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vite";
import { closedLayers } from "./scripts/closed-layers.ts";
import { frameRuntime } from "./scripts/frame-runtime.ts";

/**
 * outDir counts from root, so output lands beside app; outside root, Vite empties it only when
 * told to.
 */
export default defineConfig({
  root: "app",
  base: "./",
  plugins: [vue(), tailwindcss(), frameRuntime(), closedLayers()],
  // What lays out architecture models expects this one module of Node.
  resolve: { alias: { "node:events": "events/events.js" } },
  build: { outDir: "../dist/renderer", emptyOutDir: true, target: "chrome140", chunkSizeWarningLimit: 8_000 },
  worker: { format: "es" },
  server: { host: "127.0.0.1" },
});
