/*
 * Sorts pieces of code into kinds by way of colours: the theme paints each group of scopes in a
 * marker colour, and kindOfColour turns the colour of a token back into its kind. One highlighter
 * is shared by all callers and starts without languages. loadLanguage waits for it, adds the
 * grammar and hands it out, so a caller can then read text in that language under the name THEME.
 */
import type { HighlighterCore, ThemeRegistrationRaw } from "shiki/core";
import { LANGUAGES, type Language } from "./languages.ts";

/** What a piece of code is to the eye: weight carries the keywords, two inks carry texts and names. */
export type TokenKind = "keyword" | "string" | "name" | "comment" | "added" | "removed";

/** Colours that stand for kinds: the stylesheet knows the real ones, for light and dark. */
const KINDS: Record<TokenKind, { colour: string; scopes: string[] }> = {
  comment: { colour: "#000001", scopes: ["comment", "punctuation.definition.comment"] },
  keyword: {
    colour: "#000002",
    scopes: [
      "keyword.control",
      "keyword.other",
      "keyword.operator.new",
      "keyword.operator.expression",
      "keyword.operator.logical.python",
      "storage.type",
      "storage.modifier",
      "constant.language",
      "variable.language.this",
      "markup.heading",
      "markup.bold",
    ],
  },
  string: { colour: "#000003", scopes: ["string", "constant.character.escape", "markup.inline.raw"] },
  name: {
    colour: "#000004",
    scopes: [
      "entity.name.function",
      "entity.name.tag",
      "support.function",
      "support.type.property-name",
      "meta.definition.method",
      "markup.underline.link",
    ],
  },
  added: { colour: "#000005", scopes: ["markup.inserted"] },
  removed: { colour: "#000006", scopes: ["markup.deleted"] },
};
/**
 * The way back from colour to kind, for which each kind needs a colour of its own: "#000003" gives
 * string. INK is not in the map, so ordinary text has no kind.
 */
const KIND_OF_COLOUR = new Map(Object.entries(KINDS).map(([kind, { colour }]) => [colour, kind as TokenKind]));
const INK = "#000000";

export const THEME = "tarn";
/**
 * The more exact scope wins: storage.type.function.arrow goes back to INK although storage.type
 * makes a keyword.
 */
const theme: ThemeRegistrationRaw = {
  name: THEME,
  type: "light",
  colors: { "editor.foreground": INK, "editor.background": "#ffffff" },
  settings: [
    { settings: { foreground: INK } },
    ...Object.values(KINDS).map(({ colour, scopes }) => ({ scope: scopes, settings: { foreground: colour } })),
    // These only look like the above.
    {
      scope: ["storage.type.function.arrow", "punctuation.definition.string.template.expression"],
      settings: { foreground: INK },
    },
    { scope: ["meta.template.expression", "meta.embedded", "source.interpolation"], settings: { foreground: INK } },
  ],
};

let loading: Promise<HighlighterCore> | undefined;

/** The one highlighter of the window. It needs neither evaluation nor WebAssembly. */
export function loadHighlighter(): Promise<HighlighterCore> {
  // The promise is kept rather than its result, so calls that overlap while the modules load still
  // share one highlighter. With forgiving, a pattern that JavaScript cannot express is passed over
  // instead of throwing.
  loading ??= Promise.all([import("shiki/core"), import("shiki/engine/javascript")]).then(
    ([{ createHighlighterCore }, { createJavaScriptRegexEngine }]) =>
      createHighlighterCore({ themes: [theme], langs: [], engine: createJavaScriptRegexEngine({ forgiving: true }) }),
  );
  return loading;
}

export async function loadLanguage(language: Language): Promise<HighlighterCore> {
  const highlighter = await loadHighlighter();
  await highlighter.loadLanguage(LANGUAGES[language]);
  return highlighter;
}

export const kindOfColour = (colour: string | undefined): TokenKind | undefined =>
  colour === undefined ? undefined : KIND_OF_COLOUR.get(colour.toLowerCase());
