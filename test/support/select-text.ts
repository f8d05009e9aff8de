import type { Page } from "playwright-core";

/** Runs in the page. */
const SELECT = `([first, last]) => {
  const at = (text) => {
    const walker = document.createTreeWalker(document.querySelector("main"), NodeFilter.SHOW_TEXT);
    let node = walker.nextNode();
    while (!node.nodeValue.includes(text)) node = walker.nextNode();
    return [node, node.nodeValue.indexOf(text)];
  };
  const [start, end] = [at(first), at(last)];
  getSelection().setBaseAndExtent(start[0], start[1], end[0], end[1] + last.length);
}`;

/** Selects from the first place of one text to the end of another, as a drag over the page would. */
export async function selectText(page: Page, from: string, to: string = from): Promise<void> {
  await page.evaluate(`(${SELECT})(${JSON.stringify([from, to])})`);
}
