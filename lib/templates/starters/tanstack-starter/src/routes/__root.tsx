/*
 * Renders the HTML document around the routes. The route's head declares title, meta and links,
 * which HeadContent puts out, and Scripts at the end of the body loads the client code, without
 * which the page would stay static.
 */
import { createRootRoute, HeadContent, Scripts } from "@tanstack/react-router";
import type { ReactNode } from "react";
import style from "../style.css?url";

export const Route = createRootRoute({
  head: () => ({
    meta: [
      { charSet: "utf-8" },
      { name: "viewport", content: "width=device-width, initial-scale=1" },
      { title: "Notes" },
    ],
    links: [
      { rel: "stylesheet", href: style },
      { rel: "icon", href: "/icon.svg" },
    ],
  }),
  shellComponent: Page,
  notFoundComponent: () => <main>There is no such page.</main>,
});

function Page({ children }: { children: ReactNode }) {
  return (
    <html lang="en">
      <head>
        <HeadContent />
      </head>
      <body>
        {children}
        <Scripts />
      </body>
    </html>
  );
}
