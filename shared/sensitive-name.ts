const WORDS =
  /(?:^|-)(?:api-?key|access-?token|auth|authorization|code|credential|csrf|key|password|secret|signature|sig|token|session|session-?id|jwt|samlresponse)(?:-|$)/;

/** Whether a header, parameter, field or attribute of this name holds what nobody but the page may read. */
export function sensitiveName(name: string): boolean {
  const words = name.replace(/([a-z])([A-Z])/g, "$1-$2").replace(/[^A-Za-z0-9]+/g, "-");
  return WORDS.test(words.toLowerCase());
}
