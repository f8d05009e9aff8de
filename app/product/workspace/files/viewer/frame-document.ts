/** Gives an address that serves a document with a policy of its own. */
export type FrameSource = (document: string) => Promise<string>;

/** Puts documents into frames. Only the newest one ends up there. */
export function useFrameDocument(source: FrameSource | undefined) {
  let assignment = 0;
  return {
    async assign(frame: HTMLIFrameElement, html: string): Promise<void> {
      const mine = ++assignment;
      let url: string | null = null;
      try {
        url = (await source?.(html)) ?? null;
      } catch (error) {
        console.warn("A document is shown without its scripts", error);
      }
      if (mine !== assignment || !frame.isConnected) return;
      if (url === null) frame.srcdoc = html;
      else {
        frame.removeAttribute("srcdoc");
        frame.src = url;
      }
    },
  };
}
