import { ENV_KEY_RE } from "../definition/value-rules.ts";
import { parseDotEnv } from "./dotenv.ts";

export type TemplateVariables = Readonly<Record<string, string>>;

/** How often a value is rendered anew, and how often a set of values that refer to each other. */
const MAX_RECURSION = 5;

/** No variable holds more. Values that refer to each other several times could grow until the memory is full. */
const MAX_LENGTH = 1_000_000;

const ERB = { open: "<%=", close: "%>" };
const JINJA = { open: "{{", close: "}}" };

function replaceTags(
  text: string,
  { open, close }: typeof ERB,
  render: (expression: string, tag: string) => string,
): string {
  let replaced = "";
  let from = 0;
  for (;;) {
    const start = text.indexOf(open, from);
    const end = start === -1 ? -1 : text.indexOf(close, start + open.length);
    if (end === -1) return replaced + text.slice(from);
    const expression = text.slice(start + open.length, end).trim();
    replaced += text.slice(from, start) + render(expression, text.slice(start, end + close.length));
    if (replaced.length > MAX_LENGTH) throw new Error("The values of secrets refer to each other without end.");
    from = end + close.length;
  }
}

/** The variables of a dotenv text. Its values may hold expressions, which stay as they are. */
export function parseTemplateDotEnv(text: string): Record<string, string> {
  // What stands in an expression, a "#" or a quote, is nothing to the dotenv rules.
  let marker = "__TARN_ENV_TEMPLATE_";
  while (text.includes(marker)) marker += "_";
  const tags: string[] = [];
  const masked = [ERB, JINJA].reduce(
    (part, kind) => replaceTags(part, kind, (_, tag) => `${marker}${tags.push(tag) - 1}__`),
    text,
  );
  const masks = new RegExp(`${marker}(\\d+)__`, "g");
  const unmasked = (value: string): string =>
    value.replace(masks, (_, index: string) => unmasked(tags[Number(index)]!));
  return Object.fromEntries(Array.from(parseDotEnv(masked), ([name, value]) => [name, unmasked(value)]));
}

/** Those of a dotenv text's variables that a process can have. */
export function parseDotEnvContent(text: string): Record<string, string> {
  return onlyVariables(parseTemplateDotEnv(text));
}

export function onlyVariables(values: Readonly<Record<string, string>>): Record<string, string> {
  return Object.fromEntries(Object.entries(values).filter(([name]) => ENV_KEY_RE.test(name)));
}

/** Whether an expression goes on with a value rather than with what stands in for it. */
function isTruthyTemplateValue(value: string): boolean {
  return !["", "0", "false", "null"].includes(value.trim().toLowerCase());
}

/** Renders the ERB and Jinja expressions of a value. */
export function resolveEnvTemplate(value: string, variables: TemplateVariables): string {
  let rendered = value;
  for (let pass = 0; pass < MAX_RECURSION; pass++) {
    // A password may hold what looks like a tag: what names nothing that is known stays as it is.
    const erb = replaceTags(rendered, ERB, (expression, tag) => erbValue(expression, variables) ?? tag);
    const next = replaceTags(erb, JINJA, (expression, tag) => jinjaValue(expression, variables) ?? tag);
    if (next === rendered) break;
    rendered = next;
  }
  return rendered;
}

/** Renders a set of values that may refer to each other as well as to the variables. */
export function resolveEnvTemplates(
  values: Readonly<Record<string, string>>,
  variables: TemplateVariables,
): Record<string, string> {
  let resolved: Record<string, string> = { ...values };
  for (let pass = 0; pass < MAX_RECURSION; pass++) {
    const visible = { ...variables, ...resolved };
    const next = Object.fromEntries(
      Object.entries(resolved).map(([name, value]) => {
        // A value may go by the variable whose name it takes, and never by itself.
        const { [name]: _own, ...others } = visible;
        const outer = Object.hasOwn(variables, name) ? { ...others, [name]: variables[name]! } : others;
        return [name, resolveEnvTemplate(value, outer)];
      }),
    );
    const settled = Object.entries(next).every(([name, value]) => value === resolved[name]);
    resolved = next;
    if (settled) break;
  }
  return resolved;
}

function erbValue(expression: string, variables: TemplateVariables): string | null {
  const fetch = /^ENV\.fetch\(\s*(["'])([A-Za-z_]\w*)\1\s*(?:,\s*(["'])([\s\S]*)\3\s*)?\)$/.exec(expression);
  if (fetch) {
    const [, , name = "", , fallback = ""] = fetch;
    return Object.hasOwn(variables, name) ? variables[name]! : interpolated(fallback, variables);
  }
  const operands = alternatives(expression);
  return operands.length === 1 ? knownValue(expression, variables) : firstTruthy(operands, variables);
}

/** The operands of `||`, which may stand in a text as well. */
function alternatives(expression: string): string[] {
  const operands = [""];
  for (const [part] of expression.matchAll(/"(?:\\[\s\S]|[^"\\])*"|'(?:\\[\s\S]|[^'\\])*'|\|\||[\s\S]/g)) {
    if (part === "||") operands.push("");
    else operands[operands.length - 1] += part;
  }
  return operands;
}

function jinjaValue(expression: string, variables: TemplateVariables): string | null {
  const filtered = /^([\s\S]*?)\|\s*default\(([\s\S]*)\)$/.exec(expression);
  if (filtered) return firstTruthy(filtered.slice(1), variables);
  const or = expression.indexOf(" or ");
  if (or === -1) return knownValue(expression, variables);
  return firstTruthy([expression.slice(0, or), expression.slice(or + 4)], variables);
}

function firstTruthy(operands: readonly string[], variables: TemplateVariables): string {
  let value = "";
  for (const operand of operands) {
    value = atomValue(operand, variables);
    if (isTruthyTemplateValue(value)) break;
  }
  return value;
}

const LOOKUP = /^(?:ENV|env|context|injected|secrets|tarn)(?:\[(["'])([^"']*)\1\]|\.([A-Za-z_]\w*))$/;

/** The value of an expression without alternatives; null for one that names no variable. */
function knownValue(expression: string, variables: TemplateVariables): string | null {
  const text = expression.trim();
  const isKnown = LOOKUP.test(text) || Object.hasOwn(variables, text) || /^(["']).*\1$/s.test(text);
  return isKnown ? atomValue(text, variables) : null;
}

function atomValue(atom: string, variables: TemplateVariables): string {
  const text = atom.trim();
  const [, , indexed, dotted] = LOOKUP.exec(text) ?? [];
  const name = indexed ?? dotted ?? (ENV_KEY_RE.test(text) ? text : undefined);
  if (name !== undefined) return Object.hasOwn(variables, name) ? variables[name]! : "";
  const [, , quoted] = /^(["'])((?:\\[\s\S]|(?!\1)[^\\])*)\1$/.exec(text) ?? [];
  return quoted === undefined ? text : interpolated(quoted, variables);
}

function interpolated(text: string, variables: TemplateVariables): string {
  return text.replace(/#\{([^}]*)\}/g, (_, expression: string) => atomValue(expression, variables));
}
