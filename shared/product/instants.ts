/** A record as the controller sends it: every instant is ISO-8601 text, which main turns into a date. */
export type WithInstantsAsText<Value> = Value extends Date
  ? string
  : Value extends readonly (infer Item)[]
    ? WithInstantsAsText<Item>[]
    : Value extends object
      ? { [Field in keyof Value]: WithInstantsAsText<Value[Field]> }
      : Value;
