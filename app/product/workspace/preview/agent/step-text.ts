/*
 * Turns one step of an agent into a short phrase that begins with a verb, and puts in what the
 * step acts on where that helps. The switch has no default branch, so under strict null checks the
 * compiler reports a kind without a phrase of its own.
 */
import type { PreviewBrowserStep } from "#shared/preview-browser.ts";

/** What an agent does with the page, as the person reads it below the page. */
export function stepText(step: PreviewBrowserStep): string {
  switch (step.kind) {
    case "click":
      return `clicks ${nameOf(step.selector)}`;
    case "type":
      return `types into ${nameOf(step.selector)}`;
    case "selectOption":
      return `chooses from ${nameOf(step.selector)}`;
    case "check":
      // A step that leaves `checked` out reads as "checks"; an explicit false is needed for
      // "unchecks".
      return `${step.checked === false ? "unchecks" : "checks"} ${nameOf(step.selector)}`;
    case "hover":
    case "focus":
      return `goes to ${nameOf(step.selector)}`;
    case "press":
      return `presses ${step.keys}`;
    case "scroll":
      return "scrolls";
    case "wait":
      return "waits for the page";
    case "evaluate":
      return "runs a script in the page";
    case "assert":
    case "assert_state":
      return "checks the page";
    case "goto":
      return "opens another page";
    case "reload":
      return "loads the page again";
    case "goBack":
      return "goes back";
  }
}

/** Selectors often hold the words that the person sees. */
function nameOf(selector: string): string {
  // `role=button[name="Buy"]` gives Buy and `text=Save` gives Save. A selector such as `#buy` does
  // not match, so `words` stays undefined.
  const [, words] = /^(?:text=|role=[\w-]+\[name=)["']?(.*?)["']?\]?$/.exec(selector.trim()) ?? [];
  return words ? `“${words}”` : "an element";
}
