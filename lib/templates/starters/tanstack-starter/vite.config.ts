/*
 * Sets up Vite for the notes app. The port comes from PORT, or is 3000, and a port already in use
 * stops the server instead of moving it to another.
 */
import { tanstackStart } from "@tanstack/react-start/plugin/vite";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const { PORT, VITE_ALLOWED_HOSTS } = process.env;

export default defineConfig({
  plugins: [tanstackStart(), react()],
  server: {
    host: "0.0.0.0",
    port: Number(PORT || 3000),
    strictPort: true,
    allowedHosts: VITE_ALLOWED_HOSTS?.split(",").filter(Boolean) ?? [],
    // Open pages hear about changes through the same address.
    proxy: { "/live": { target: `ws://127.0.0.1:${process.env.WS_PORT || 3001}`, ws: true } },
  },
});
