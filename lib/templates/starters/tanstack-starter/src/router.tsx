/*
 * Builds a new router from the generated route tree at each call.
 */
import { createRouter } from "@tanstack/react-router";
import { routeTree } from "./routeTree.gen.ts";

export const getRouter = () => createRouter({ routeTree, scrollRestoration: true, defaultPreload: "intent" });
