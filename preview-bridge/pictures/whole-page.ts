const FULL_HEIGHT = `:root, body, #__nuxt, #app, main, [class*="min-h-screen"], [class*="h-screen"], [class*="h-full"] {
  height: auto !important;
  min-height: auto !important;
  overflow: visible !important;
}`;

/** Lets an app that fills the window grow to its whole height while a picture is taken. */
export async function withWholePage<Result>(take: () => Promise<Result>): Promise<Result> {
  const { scrollX: left, scrollY: top } = window;
  const style = document.createElement("style");
  style.textContent = FULL_HEIGHT;
  document.head.append(style);
  try {
    return await take();
  } finally {
    style.remove();
    // Some pages are shorter in between, and would be left at their top.
    scrollTo({ left, top, behavior: "instant" });
  }
}
