/*
 * Finds names by syntax and not by text alone, using tree-sitter grammars chosen by the file's
 * ending. A pattern proposes places in the source, the syntax node at each place decides whether a
 * name stands there, and the node's parent decides whether it is being defined. The library must
 * be opened from its folder first; a language's parser is loaded when first needed and then kept.
 * Callers have to ask whether a path is known before they search it, since other endings have no
 * grammar.
 */
import { createRequire } from "node:module";
import { extname, join } from "node:path";
import type * as TreeSitter from "@vscode/tree-sitter-wasm";

/** Parsers by the ends of file names. */
const PARSERS: Record<string, string> = {
  ...grammar("typescript", ".ts .mts .cts"),
  ...grammar("tsx", ".tsx"),
  ...grammar("javascript", ".js .mjs .cjs .jsx"),
  ...grammar("python", ".py .pyi"),
  ...grammar("go", ".go"),
  ...grammar("rust", ".rs"),
  ...grammar("java", ".java"),
  ...grammar("c-sharp", ".cs"),
  ...grammar("cpp", ".c .h .cc .cpp .cxx .hh .hpp .hxx"),
  ...grammar("php", ".php"),
  ...grammar("ruby", ".rb .rake"),
  ...grammar("bash", ".sh .bash"),
  ...grammar("powershell", ".ps1 .psm1"),
};

function grammar(name: string, endings: string): Record<string, string> {
  return Object.fromEntries(endings.split(" ").map((ending) => [ending, name]));
}

/** A name where a file defines or uses it. */
export type SymbolPlace = { name: string; line: number; text: string; isDefinition: boolean };

const NAMES = /identifier|constant|^(?:word|name|variable_name)$/;
/** Elements of the grammars that give a name its meaning, when it stands in one of these fields. */
const DEFINING =
  /(?:definition|declaration|declarator|item|spec|specifier|signature|variant|element|constant|assignment|module|class|method|def|body)$/;
const NAME_FIELDS = new Set(["name", "declarator", "left"]);
/**
 * `import_specifier` ends like a defining element, yet its name is defined elsewhere.
 */
const NOT_DEFINING = /import|export|parameter|argument/;

/** Finds names in the source code of many languages. */
export class Symbols {
  readonly #folder: string;
  readonly #library: typeof TreeSitter;
  readonly #parsers = new Map<string, Promise<TreeSitter.Parser>>();

  /** `folder` holds the parsers. */
  static async open(folder: string): Promise<Symbols> {
    // The import above brings types alone, so the code itself is loaded from the folder here.
    const library = createRequire(join(folder, "tree-sitter.js"))("./tree-sitter.js") as typeof TreeSitter;
    await library.Parser.init({ locateFile: (name: string) => join(folder, name) });
    return new Symbols(folder, library);
  }

  private constructor(folder: string, library: typeof TreeSitter) {
    this.#folder = folder;
    this.#library = library;
  }

  static knows(path: string): boolean {
    return extname(path) in PARSERS;
  }

  /** Where the source names what the pattern fits, but for comments and strings. */
  async find(path: string, source: string, pattern: RegExp): Promise<SymbolPlace[]> {
    const parser = await this.#parserFor(PARSERS[extname(path)]!);
    const tree = parser.parse(source);
    if (!tree) return [];
    try {
      return [...source.matchAll(pattern)].flatMap((match) => {
        // The second index is that of the last character, hence the 1 taken off. Inside a comment
        // or string the node found is of no name type and drops out.
        const node = tree.rootNode.descendantForIndex(match.index, match.index + match[0].length - 1);
        if (!node || node.childCount > 0 || !NAMES.test(node.type)) return [];
        const { row } = node.startPosition;
        // On the first line `lastIndexOf` gives -1, so the slice starts at 0.
        const text = source.slice(source.lastIndexOf("\n", match.index) + 1).split("\n", 1)[0]!;
        return [{ name: match[0], line: row + 1, text: text.trim(), isDefinition: isDefinition(node) }];
      });
    } finally {
      // The tree lies in WebAssembly memory, which garbage collection does not free.
      tree.delete();
    }
  }

  #parserFor(language: string): Promise<TreeSitter.Parser> {
    // The promise is stored before loading has ended, so overlapping calls share one parser.
    const parser = this.#parsers.get(language) ?? this.#load(language);
    this.#parsers.set(language, parser);
    return parser;
  }

  async #load(language: string): Promise<TreeSitter.Parser> {
    const parser = new this.#library.Parser();
    parser.setLanguage(await this.#library.Language.load(join(this.#folder, `tree-sitter-${language}.wasm`)));
    return parser;
  }
}

function isDefinition(node: TreeSitter.Node): boolean {
  const { parent } = node;
  if (!parent) return false;
  // As in `void Shape::draw()`.
  if (parent.type === "qualified_identifier") return isDefinition(parent);
  if (!DEFINING.test(parent.type) || NOT_DEFINING.test(parent.type)) return false;
  // C also names a type so where it only uses it.
  if (/^(?:struct|class|union|enum)_specifier$/.test(parent.type) && !parent.childForFieldName("body")) return false;
  if (parent.type === "const_element") return true;
  // The same node can come as different objects, so ids are compared.
  const index = parent.children.findIndex((child) => child?.id === node.id);
  // In `const total = sum`, `total` is in the field `name` and is a definition; `sum` is in
  // `value` and is a use.
  return NAME_FIELDS.has(parent.fieldNameForChild(index) ?? "");
}
