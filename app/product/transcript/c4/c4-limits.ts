/**
 * Bounds for a single diagram and the sentences shown when one is passed or drawing fails;
 * `errors` merely shortens the list of mistakes, while the others refuse the model.
 */
export const C4_LIMITS = { characters: 80_000, views: 12, elements: 100, errors: 3 };

export const C4_TEXTS = {
  tooLarge: "This architecture is too large for one diagram. Split it into focused models.",
  tooMuchDetail: "This architecture has too much detail for one diagram. Split it into focused views.",
  nothingVisible: "This model has no visible elements. Include elements in a view.",
  tooSlow: "This diagram took too long to arrange. Try a smaller view.",
  broken: "The diagram could not load. Its source is available below; try again.",
};
