/** The methods that the parts have between them. */
export type MethodsOf<Parts extends readonly object[]> = Parts extends readonly [
  infer Part,
  ...infer Others extends readonly object[],
]
  ? Pick<Part, keyof Part> & MethodsOf<Others>
  : unknown;

/**
 * Lets callers find on one object what several parts do. Each part keeps one rule or theme in a file of its own and is
 * handed those that it needs, so that nothing has to be inherited and nothing passed on by hand.
 */
export function offerMethods(owner: object, parts: readonly object[]): void {
  for (const part of parts) {
    for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(Object.getPrototypeOf(part)))) {
      if (name === "constructor") continue;
      if (name in owner) throw new Error(`Two parts have a method named ${name}.`);
      Object.assign(owner, { [name]: value.bind(part) });
    }
  }
}
