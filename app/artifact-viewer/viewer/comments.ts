/*
 * Keeps the comments in the draft in step with the form and the list in the panel. A passage
 * marked in the artifact fills in the quote and the section, and adding moves the form's contents
 * into the draft, empties the form, redraws the list and reports the change. The draft swaps its
 * response for a new object once it is sent, so the response is read from the draft anew at each
 * call and not kept.
 */
import type { Draft } from "./draft.ts";
import { followMarkedPassages } from "./from-artifact.ts";
import { button, make, part } from "./page.ts";

const MOST_COMMENTS = 80;

/** The person's comments, written on a section or on a passage that they mark in the artifact. */
export class Comments {
  readonly #draft: Draft;
  readonly #changed: () => void;
  readonly #section = part<HTMLInputElement>("section");
  readonly #text = part<HTMLTextAreaElement>("comment");
  /**
   * Held outside the form's inputs until the comment is added or the quote removed; empty for a
   * comment without a passage.
   */
  #quote = "";

  constructor(draft: Draft, { changed, openPanel }: { changed(): void; openPanel(): void }) {
    this.#draft = draft;
    this.#changed = changed;
    part<HTMLFormElement>("comment-form").onsubmit = (event) => {
      event.preventDefault();
      this.add();
    };
    part("unquote").onclick = () => this.#setQuote("");
    followMarkedPassages(({ text, section }) => {
      openPanel();
      this.#setQuote(text);
      this.#section.value = section;
      // Comes after the panel is opened, since a hidden field can't take focus.
      this.#text.focus();
    });
    this.draw();
  }

  /** Takes over what is written, if anything is. */
  add(): void {
    const text = this.#text.value.trim();
    // Blank text adds nothing, and a section or quote already set stays for later.
    if (!text) return;
    const { comments } = this.#draft.response;
    if (comments.length === MOST_COMMENTS) {
      this.#text.setCustomValidity(`At most ${MOST_COMMENTS} comments can be sent at once.`);
      this.#text.reportValidity();
      // The message is on display by now. Left set, it would keep the form invalid and block its
      // next submit.
      this.#text.setCustomValidity("");
      return;
    }
    // Spreading an empty string adds no key, so a comment without a passage has no quote property
    // at all.
    comments.push({ section: this.#section.value.trim(), text, ...(this.#quote && { quote: this.#quote }) });
    this.#text.value = "";
    this.#section.value = "";
    this.#setQuote("");
    this.draw();
    this.#changed();
  }

  draw(): void {
    const { comments } = this.#draft.response;
    // The index is that of the list as drawn, so each removal has to redraw: after the first of
    // three goes, the second is at 0.
    const remove = (index: number) => {
      comments.splice(index, 1);
      this.draw();
      this.#changed();
    };
    part("comments").replaceChildren(
      ...comments.map(({ section, quote, text }, index) =>
        make(
          "li",
          { className: "comment" },
          section ? make("p", { className: "note quiet" }, section) : null,
          quote ? make("blockquote", {}, quote) : null,
          make("p", { className: "said" }, text),
          button("Remove", () => remove(index), "plain small quiet"),
        ),
      ),
    );
  }

  #setQuote(quote: string): void {
    this.#quote = quote;
    part("quote").textContent = quote;
    part("quoted").hidden = !quote;
  }
}
