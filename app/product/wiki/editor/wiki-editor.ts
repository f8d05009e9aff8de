/*
 * Sets up a Milkdown editor for one wiki page and returns the functions that a toolbar and the
 * page around it work with. The Markdown goes in once; KeptMarkdown remembers it with the blocks
 * first made of it, and getMarkdown compares the present blocks with those. Changes, the kind of
 * block at the cursor, wishes for new pages and failed uploads go out through the callbacks in the
 * options. A new page first leaves a placeholder in the text, which the caller later swaps for a
 * link or removes.
 */
import { CrepeBuilder } from "@milkdown/crepe/builder";
import { blockEdit } from "@milkdown/crepe/feature/block-edit";
import { linkTooltip } from "@milkdown/crepe/feature/link-tooltip";
import { listItem } from "@milkdown/crepe/feature/list-item";
import { placeholder } from "@milkdown/crepe/feature/placeholder";
import { table } from "@milkdown/crepe/feature/table";
import { toggleLinkCommand } from "@milkdown/kit/component/link-tooltip";
import { type CmdKey, commandsCtx, editorViewCtx, editorViewOptionsCtx } from "@milkdown/kit/core";
import type { Ctx } from "@milkdown/kit/ctx";
import { uploadConfig } from "@milkdown/kit/plugin/upload";
import {
  addBlockTypeCommand,
  bulletListSchema,
  codeBlockSchema,
  headingSchema,
  imageSchema,
  linkSchema,
  listItemSchema,
  paragraphSchema,
  selectTextNearPosCommand,
  setBlockTypeCommand,
  toggleEmphasisCommand,
  toggleInlineCodeCommand,
  toggleStrongCommand,
  wrapInBlockTypeCommand,
} from "@milkdown/kit/preset/commonmark";
import { addRowAfterCommand, createTable, goToNextTableCellCommand } from "@milkdown/kit/preset/gfm";
import type { Node } from "@milkdown/kit/prose/model";
import { NodeSelection, Plugin, Selection } from "@milkdown/kit/prose/state";
import { isInTable } from "@milkdown/kit/prose/tables";
import type { EditorView } from "@milkdown/kit/prose/view";
import { $prose, $view } from "@milkdown/kit/utils";
import { KeptMarkdown } from "./kept-markdown.ts";
import { editorCodec, writeAsPeopleDo } from "./markdown-codec.ts";

export type BlockKind = "text" | "heading-1" | "heading-2" | "heading-3" | "code" | "other";
export type NewPageKind = "page" | "subpage";

export type WikiEditorOptions = {
  root: HTMLElement;
  /** A page without its front matter. */
  markdown: string;
  /** Absent where no images can be added. */
  uploadImage?: ((file: File) => Promise<string>) | undefined;
  /** Where the window finds an image of the page. */
  imageAddress(source: string): string;
  /**
   * Comes when the document differs, not when just the cursor moves. The text is not handed over;
   * getMarkdown gives it.
   */
  onChange(): void;
  /**
   * Comes with each update of the view, also when the kind is the same as before.
   */
  onBlock(kind: BlockKind): void;
  /**
   * The placeholder already stands in the text by then. The same string has to go to
   * replacePlaceholder once the page exists or could not be made.
   */
  onCreatePage(kind: NewPageKind, placeholder: string): void;
  onFailure(error: unknown): void;
};

/**
 * Includes null, as a page can be refused.
 */
export type WikiEditor = Awaited<ReturnType<typeof createWikiEditor>>;

const PAGE_ICON =
  '<svg viewBox="0 0 256 256" fill="currentColor" aria-hidden="true"><path d="M213.7 82.3l-56-56A8 8 0 0 0 152 24H56a16 16 0 0 0-16 16v176a16 16 0 0 0 16 16h144a16 16 0 0 0 16-16V88a8 8 0 0 0-2.3-5.7zM160 51.3 188.7 80H160zM200 216H56V40h88v48a8 8 0 0 0 8 8h48v120zm-32-80a8 8 0 0 1-8 8H96a8 8 0 0 1 0-16h64a8 8 0 0 1 8 8zm0 32a8 8 0 0 1-8 8H96a8 8 0 0 1 0-16h64a8 8 0 0 1 8 8z"/></svg>';

/** A surface to write a page on. Null when it can't hold all that the page has; then the text itself has to be edited. */
export async function createWikiEditor(options: WikiEditorOptions) {
  const { root, markdown, uploadImage, imageAddress, onFailure } = options;
  const builder = new CrepeBuilder({ root, defaultValue: markdown });
  // Stays false until the cursor is placed: goBelowTitle may insert an empty paragraph, which must
  // not be reported as a change by the person.
  let isReady = false;

  builder.editor.config(writeAsPeopleDo);
  builder
    .addFeature(listItem)
    .addFeature(linkTooltip, {
      inputPlaceholder: "Address, or path of a page",
    })
    .addFeature(table)
    .addFeature(placeholder, {
      text: "Start writing, or type / for headings, tables, lists, images and more…",
      mode: "doc",
    })
    .addFeature(blockEdit, {
      textGroup: { h4: null, h5: null, h6: null },
      buildMenu(menu) {
        const pages = menu.addGroup("wiki", "Wiki");
        for (const [kind, label] of [
          ["page", "New page"],
          ["subpage", "New page (subpage)"],
        ] as const)
          pages.addItem(kind, { label, icon: PAGE_ICON, onRun: (ctx) => beginPage(ctx, kind) });
        if (uploadImage)
          pages.addItem("image", {
            label: "Image",
            icon: PAGE_ICON,
            onRun(ctx) {
              // The typed command goes first, since pickImage inserts wherever the selection is
              // once a file has been chosen and uploaded.
              clearCommand(ctx.get(editorViewCtx));
              pickImage(ctx);
            },
          });
      },
    });

  builder.editor.use([
    $view(imageSchema.node, () => (node) => imageView(node, imageAddress)),
    $prose(
      () =>
        new Plugin({
          // A click into a cell would select its whole text, and the next letter replace it.
          filterTransaction: ({ selection }) =>
            !(
              selection instanceof NodeSelection &&
              selection.node.isTextblock &&
              /^table_/.test(selection.$from.parent.type.name)
            ),
          view: () => ({
            update(view, before) {
              options.onBlock(blockKind(view));
              if (isReady && !before.doc.eq(view.state.doc)) options.onChange();
            },
          }),
        }),
    ),
  ]);
  builder.editor.config((ctx) => {
    ctx.update(editorViewOptionsCtx, (view) =>
      Object.assign({}, view, {
        attributes: {
          role: "textbox",
          "aria-label": "Text of the page",
          "aria-multiline": "true",
        },
        // True keeps the browser from moving the focus out of the editor. Outside of tables
        // goToNextCell returns false, and Tab is left to the other handlers.
        handleKeyDown: (_: EditorView, { key, shiftKey }: KeyboardEvent) =>
          key === "Tab" && !shiftKey && goToNextCell(ctx),
      }),
    );
    ctx.update(uploadConfig.key, (config) =>
      Object.assign({}, config, {
        enableHtmlFileUploader: Boolean(uploadImage),
        // Files that land within code are inserted behind the code block.
        getInsertPos: (_: Event, where: Ctx, at: number) => outsideCode(where.get(editorViewCtx).state.doc, at),
        async uploader(files: FileList) {
          // Files of other types are passed over without a message.
          const images = [...files].filter(({ type }) => type.startsWith("image/"));
          const nodes: Node[] = [];
          // One after the other: each is a change of the wiki that the next builds on.
          for (const file of images) {
            // A failed upload has been reported by then and yields null, so the remaining images
            // still go in.
            const node = await uploaded(ctx, file);
            if (node) nodes.push(node);
          }
          return nodes;
        },
      }),
    );
  });

  await builder.create();
  // pickImage and call use `ctx` and `view` from here, though the menu above already refers to
  // pickImage. That works because the menu runs it after the editor has been created.
  const { ctx } = builder.editor;
  const view = () => ctx.get(editorViewCtx);
  // Blocks and stretches of the source are paired by index, so this has to see the blocks as they
  // were read, before goBelowTitle can insert one between them.
  const kept = KeptMarkdown.of(markdown, editorCodec(ctx), view().state.doc.children);
  if (!kept) {
    await builder.destroy();
    return null;
  }
  // With the focus the browser puts its own cursor before the title.
  view().focus();
  goBelowTitle(view());
  isReady = true;

  async function uploaded(where: Ctx, file: File): Promise<Node | null> {
    try {
      // The menu has no image entry in this case, but format.image and dropped files still lead
      // here. Thrown inside the try, the message reaches onFailure like a failed upload.
      if (!uploadImage) throw new Error("You do not have permission to upload wiki images.");
      const src = await uploadImage(file);
      // The last extension is cut off: "plan.v2.png" gets the alt text "plan.v2".
      return imageSchema.type(where).create({ src, alt: file.name.replace(/\.\w+$/, "") });
    } catch (error) {
      onFailure(error);
      return null;
    }
  }

  function pickImage(where: Ctx): void {
    const input = document.createElement("input");
    input.type = "file";
    input.accept = "image/png,image/jpeg,image/gif,image/webp";
    input.onchange = async () => {
      const [file] = input.files ?? [];
      const node = file && (await uploaded(where, file));
      if (!node) return;
      leaveCode(view());
      // Read after the upload and after leaveCode, both of which may have left a newer state.
      // ProseMirror refuses a transaction that starts from an outdated document.
      const { state, dispatch } = view();
      // False keeps the image from taking over the marks at the cursor, such as bold.
      dispatch(state.tr.replaceSelectionWith(node, false));
      view().focus();
    };
    input.click();
  }

  function beginPage(where: Ctx, kind: NewPageKind): void {
    // The time in milliseconds tells this placeholder from those of other pages being made.
    const text = `Creating page ${Date.now()}`;
    const target = where.get(editorViewCtx);
    clearCommand(target);
    // The state is read from the view again, as clearCommand may have changed it.
    target.dispatch(target.state.tr.insertText(text));
    options.onCreatePage(kind, text);
  }

  function call<Payload>(command: { key: CmdKey<Payload> }, payload?: Payload): void {
    ctx.get(commandsCtx).call(command.key, payload);
    view().focus();
  }

  return {
    getMarkdown(): string {
      // While a page is being made, its placeholder is part of this text.
      return kept.markdownOf(view().state.doc.children);
    },
    focus: () => view().focus(),

    /** Puts a link, or nothing, where the name of a page that is being made stands. */
    replacePlaceholder(text: string, link: { title: string; href: string } | null): void {
      const { state, dispatch } = view();
      let at: number | undefined;
      state.doc.descendants((node, position) => {
        const index = node.isText ? node.text!.indexOf(text) : -1;
        // The position is where the text node begins: a node at 10 with the placeholder 4
        // characters in gives 14.
        if (index >= 0) at = position + index;
        return at === undefined;
      });
      // The person may have deleted the placeholder in the meantime; then nothing is inserted.
      if (at === undefined) return;
      const mark = link && linkSchema.type(ctx).create({ href: link.href });
      const change = state.tr.delete(at, at + text.length);
      // The deletion began at `at`, so that position still holds for the insertion. Without
      // removing the stored mark, what is typed right behind the link would become part of it.
      if (link && mark) change.insert(at, state.schema.text(link.title, [mark])).removeStoredMark(mark);
      dispatch(change);
      view().focus();
    },

    format: {
      bold: () => call(toggleStrongCommand),
      italic: () => call(toggleEmphasisCommand),
      code: () => call(toggleInlineCodeCommand),
      link: () => call(toggleLinkCommand),
      list: () => call(wrapInBlockTypeCommand, { nodeType: bulletListSchema.type(ctx) }),
      // A list item whose `checked` is false is an open task; without the attribute it would be a
      // plain item.
      tasks: () => call(wrapInBlockTypeCommand, { nodeType: listItemSchema.type(ctx), attrs: { checked: false } }),
      table() {
        leaveCode(view());
        // Taken after leaveCode, which may move the selection, and before the table goes in. The
        // cursor is then set to text near this place, wherever the insertion has left it.
        const { from } = view().state.selection;
        call(addBlockTypeCommand, { nodeType: createTable(ctx, 3, 3) });
        call(selectTextNearPosCommand, { pos: from });
      },
      image: () => pickImage(ctx),
    },
    setBlock(kind: BlockKind): void {
      // "heading-2" gives 2. A kind without a digit gives NaN, which is falsy and leads to the
      // second branch, where all but "code" become paragraphs.
      const level = Number(/\d/.exec(kind)?.[0]);
      if (level) call(setBlockTypeCommand, { nodeType: headingSchema.type(ctx), attrs: { level } });
      else call(setBlockTypeCommand, { nodeType: (kind === "code" ? codeBlockSchema : paragraphSchema).type(ctx) });
    },
    async destroy(): Promise<void> {
      await builder.destroy();
    },
  };
}

/** Who begins to write does not want to change the title: the cursor waits below the headings that a page begins with. */
function goBelowTitle(view: EditorView): void {
  const { doc, schema, tr } = view.state;
  // The position behind the headings passed so far. It stays 0 when the page begins with something
  // else.
  let at = 0;
  for (const [index, block] of doc.children.entries()) {
    if (block.type.name !== "heading") break;
    at += block.nodeSize;
    const next = doc.maybeChild(index + 1);
    // Goes on while something belongs to this heading. With `# A`, `## B` and a text, the cursor
    // ends up at the text. With `# A` and `# B`, the section of A is empty, so a paragraph is put
    // between them. The same happens behind a heading that ends the page.
    if (next && !(next.type.name === "heading" && next.attrs["level"] <= block.attrs["level"])) continue;
    // Nothing is written here yet. The line leaves no trace in the text when it stays empty.
    view.dispatch(tr.setMeta("addToHistory", false).insert(at, schema.nodes["paragraph"]!.create()));
    break;
  }
  // Documents are immutable, so finding this same object a frame later proves that nobody has
  // edited since. Otherwise the cursor is left where the person has it.
  const opened = view.state.doc;
  const go = () => view.dispatch(view.state.tr.setSelection(Selection.near(opened.resolve(at))));
  go();
  // A frame later, lists put the cursor where it was before they were drawn.
  requestAnimationFrame(() => {
    if (!view.isDestroyed && view.state.doc === opened) go();
  });
}

/** An image or a table in the middle of code would end it there, and belongs behind it. */
function outsideCode(doc: Node, at: number): number {
  const place = doc.resolve(at);
  // For a code block of 5 letters at position 0, each place from 1 to 6 becomes 7, the position
  // right behind the block.
  return place.parent.type.spec.code ? place.after() : at;
}

function leaveCode({ dispatch, state }: EditorView): void {
  const { doc, schema, selection, tr } = state;
  const at = outsideCode(doc, selection.to);
  // Outside of code the position comes back unchanged, and no paragraph is added.
  if (at === selection.to) return;
  tr.insert(at, schema.nodes["paragraph"]!.create());
  // The new paragraph begins at `at`, so one further is inside it. The position is resolved in the
  // transaction's document, as the old one lacks the paragraph.
  dispatch(tr.setSelection(Selection.near(tr.doc.resolve(at + 1))));
}

/** Behind a table's last cell another row begins. False outside of tables. */
function goToNextCell(ctx: Ctx): boolean {
  if (!isInTable(ctx.get(editorViewCtx).state)) return false;
  const commands = ctx.get(commandsCtx);
  const go = () => commands.call(goToNextTableCellCommand.key);
  // The command fails in the last cell, where there is no next one. With a row added below, the
  // second try finds it.
  if (!go()) {
    commands.call(addRowAfterCommand.key);
    go();
  }
  return true;
}

/** Removes the command that the person typed to open the menu. */
function clearCommand({ state, dispatch }: EditorView): void {
  const { $from, from } = state.selection;
  // Deletes from the start of the block up to the cursor; what stands behind the cursor stays. A
  // block that does not begin with a slash is left alone.
  if ($from.parent.textContent.startsWith("/")) dispatch(state.tr.delete($from.start(), from));
}

function blockKind({ state }: EditorView): BlockKind {
  const { type, attrs } = state.selection.$from.parent;
  // Headings below the third level are "other", as BlockKind has no name for them.
  if (type.name === "heading" && attrs["level"] <= 3) return `heading-${attrs["level"]}` as BlockKind;
  return type.name === "paragraph" ? "text" : type.name === "code_block" ? "code" : "other";
}

function imageView(node: Node, address: (source: string) => string) {
  const dom = document.createElement("img");
  const show = ({ attrs }: Node) => {
    // The address for the window is used for display alone; the node keeps the one written in the
    // page, and that is what gets saved.
    dom.src = address(attrs["src"]);
    dom.alt = attrs["alt"] || attrs["src"];
    dom.title = attrs["title"];
  };
  show(node);
  return {
    dom,
    update(now: Node) {
      // False makes ProseMirror build a new view for the other kind of node. For an image the same
      // element is kept and refreshed.
      if (now.type !== node.type) return false;
      show(now);
      return true;
    },
  };
}
