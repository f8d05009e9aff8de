import { z } from "zod";
import type { EngineTool } from "./tool.ts";

type JsonSchema = z.core.JSONSchema.BaseSchema;
type Properties = Record<string, JsonSchema>;

/** Limits that a model keeps anyway, or hears of when it doesn't. It reads the schema with every request. */
const UNTOLD = ["exclusiveMinimum", "format", "maxLength", "minItems", "minLength", "minimum", "pattern"] as const;

/** Marks what a tool takes, but hardly anybody needs, or a guide tells those who do. */
export const NOT_TOLD = { isTold: false };

/** A tool's arguments as models and agents read them: a JSON schema, as short as it can be understood. */
export function inputSchemaOf({ input }: Pick<EngineTool, "input">): object {
  const { $schema: _, ...schema } = z.toJSONSchema(input, {
    io: "input",
    unrepresentable: "any",
    override({ jsonSchema }) {
      for (const limit of UNTOLD) delete jsonSchema[limit];
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
      const properties = fieldsOf(jsonSchema);
      for (const [name, { isTold }] of Object.entries(properties)) if (isTold === false) delete properties[name];
      const kinds = jsonSchema.oneOf && asOne(jsonSchema.oneOf as JsonSchema[]);
      if (kinds) {
        delete jsonSchema.oneOf;
        Object.assign(jsonSchema, kinds);
      }
    },
  });
  return schema;
}

/**
 * Objects of several kinds as one that has the fields of all, and a list of which kind takes which. That takes half the
 * words, and some models don't understand alternatives. Null where nothing tells the kinds apart.
 */
function asOne(kinds: readonly JsonSchema[]): JsonSchema | null {
  const [first = {}] = kinds;
  const kind = Object.keys(fieldsOf(first)).find((name) => kinds.every((each) => valuesOf(fieldsOf(each)[name])));
  if (!kind) return null;

  const fields: Properties = {};
  /** Fields that don't mean the same everywhere are explained with each kind. */
  const differing = new Set<string>();
  for (const [name, schema] of kinds.flatMap((each) => Object.entries(fieldsOf(each)))) {
    fields[name] ??= schema;
    if (JSON.stringify(fields[name]) === JSON.stringify(schema)) continue;
    differing.add(name);
    fields[name] = { type: schema.type! };
  }
  const taking = new Map<string, string[]>();
  for (const { description, required = [], ...each } of kinds) {
    const { [kind]: names, ...own } = fieldsOf(each);
    const taken = Object.entries(own).map(([name, schema]) => {
      const explained = differing.has(name) && schema.description ? ` (${schema.description})` : "";
      return `${name}${required.includes(name) ? "" : "?"}${explained}`;
    });
    const words = [taken.join(", ") || "nothing", description].filter(Boolean).join(". ");
    taking.set(words, [...(taking.get(words) ?? []), ...valuesOf(names)!]);
  }
  fields[kind] = {
    type: "string",
    enum: [...taking.values()].flat(),
    description: Array.from(taking, ([words, names]) => `${names.join(", ")}: ${words}`).join("\n"),
  };
  return { type: "object", properties: fields, required: [kind] };
}

function fieldsOf({ properties = {} }: JsonSchema): Properties {
  return properties as Properties;
}

/** The values of a field that can have only some. */
function valuesOf(schema: JsonSchema | undefined): string[] | undefined {
  return (schema?.const === undefined ? schema?.enum : [schema.const]) as string[] | undefined;
}
