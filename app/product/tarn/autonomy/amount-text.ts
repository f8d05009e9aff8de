/** An allowance, or what is left of it: "$5", "$23.60". */
export function amountText(dollars: number): string {
  const text = dollars.toLocaleString("en-US", { minimumFractionDigits: 2, maximumFractionDigits: 2 });
  return `$${text.replace(/\.00$/, "")}`;
}
