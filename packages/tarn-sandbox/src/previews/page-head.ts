const TAG_REST = String.raw`(?=[\s/>])(?:[^>"']|"[^"]*"|'[^']*')*>`;
/** What says nothing yet: blanks, a byte order mark, comments and declarations. */
const SILENT = String.raw`\s+|\xEF\xBB\xBF|<!--[^]*?-->|<(?!!--)[!?][^>]*>`;
const WITH_CONTENT = "script|style|title|noscript|template";
const WITHOUT = "html|head|meta|link|base";

const BEGINNING = new RegExp(`^(?:${SILENT}|<(?:html|head)${TAG_REST})*`, "i");
const PART = new RegExp(
  String.raw`${SILENT}|<(${WITH_CONTENT})(?=[\s/>])[^]*?</\1\s*>|</?(?:${WITHOUT})${TAG_REST}`,
  "iy",
);
/** What may become such a part when more of the page comes. */
const UNFINISHED = new RegExp(
  String.raw`$|[\xEF\xFE\xFF]\xBB?$|<(?:[!?]|/?[a-z]*$|/?(?:${WITH_CONTENT}|${WITHOUT})[\s/>])`,
  "iy",
);

/** Where the first element of a page's head has its place. */
export const headStart = (page: string): number => BEGINNING.exec(page)![0].length;

/** Collects the beginning of a page, as single bytes, until its body begins. */
export class PageHead {
  text = "";
  #read = 0;

  /** Whether the head is there as a whole. */
  add(chunk: Buffer): boolean {
    this.text += chunk.toString("latin1");
    for (;;) {
      PART.lastIndex = this.#read;
      if (!PART.test(this.text)) break;
      this.#read = PART.lastIndex;
    }
    UNFINISHED.lastIndex = this.#read;
    return !UNFINISHED.test(this.text);
  }
}
