/*
 * Builds the controls with which a person answers one field. The field's kind picks a builder, and
 * each builder returns an element to place in a form together with a function that reads the
 * controls when it is called. Controls start from the current value, which may be missing. Limits
 * such as required, min and max sit on the inputs themselves, so the surrounding form has to pass
 * the browser's validation before the value is read.
 */
import type { ArtifactField, ArtifactValue } from "#lib/web-artifacts/feedback-manifest.ts";
import { button, make } from "./page.ts";

/** The controls of a form in which the person gives another value. Once they are valid, they hold one that fits. */
type Editor = {
  element: HTMLElement;
  value(): ArtifactValue;
};

export function answerEditor(field: ArtifactField, current: ArtifactValue | undefined): Editor {
  switch (field.kind) {
    case "text":
      return textEditor(current);
    case "number":
      return numberEditor(field, current);
    case "boolean":
      return choiceEditor(
        [
          { value: true, label: "Yes" },
          { value: false, label: "No" },
        ],
        current,
      );
    case "choice":
      return choiceEditor(optionsOf(field), current);
    case "multi-choice":
      return severalEditor(field, current);
    case "ranking":
      return rankingEditor(field, current);
  }
}

const optionsOf = ({ options = [] }: ArtifactField) => options.map(({ id, label }) => ({ value: id, label }));

function textEditor(current: ArtifactValue | undefined): Editor {
  // Not required, unlike the number and the single choice: an empty text can be an answer.
  const element = make("textarea", {
    rows: 2,
    maxLength: 16_000,
    value: String(current ?? ""),
    ariaLabel: "Your answer",
  });
  return { element, value: () => element.value };
}

function numberEditor({ min, max, unit = "" }: ArtifactField, current: ArtifactValue | undefined): Editor {
  // Any step lets fractions through. Required refuses an empty input, whose valueAsNumber would be
  // NaN.
  const input = make("input", { type: "number", step: "any", required: true, ariaLabel: "Your answer" });
  if (min !== undefined) input.min = String(min);
  if (max !== undefined) input.max = String(max);
  if (current !== undefined) input.value = String(current);
  return {
    element: make("span", { className: "measure" }, input, unit),
    value: () => input.valueAsNumber,
  };
}

let groups = 0;

function choiceEditor(
  options: { value: string | boolean; label: string }[],
  current: ArtifactValue | undefined,
): Editor {
  // Radio inputs that share a name exclude each other, so each editor takes a new one: choice-0,
  // then choice-1.
  const name = `choice-${groups++}`;
  const inputs = options.map(({ value }) =>
    make("input", { type: "radio", name, required: true, checked: value === current }),
  );
  return {
    element: checks(inputs, options),
    // With nothing checked, findIndex gives -1 and the lookup throws. The required inputs keep a
    // validated form from getting here in that state.
    value: () => options[inputs.findIndex(({ checked }) => checked)]!.value,
  };
}

function severalEditor(field: ArtifactField, current: ArtifactValue | undefined): Editor {
  const options = optionsOf(field);
  // A value that is no list, or none at all, leaves every box unchecked.
  const chosen = Array.isArray(current) ? current : [];
  const inputs = options.map(({ value }) => make("input", { type: "checkbox", checked: chosen.includes(value) }));
  return {
    element: checks(inputs, options),
    // In the order in which they were proposed, so that only another choice is a change.
    value: () => {
      // With a, b and c on offer, c and a chosen before and all three checked now, this is a, b, c
      // and the result c, a, b: earlier choices keep their order and new ones follow in that of
      // the options.
      const values = options.filter((_, index) => inputs[index]!.checked).map(({ value }) => value);
      return [...chosen.filter((id) => values.includes(id)), ...values.filter((id) => !chosen.includes(id))];
    },
  };
}

function rankingEditor(field: ArtifactField, current: ArtifactValue | undefined): Editor {
  const options = optionsOf(field);
  let order = Array.isArray(current) ? current : options.map(({ value }) => value);
  const element = make("ol", { className: "ranking" });
  const move = (from: number, by: number) => {
    const moved = order[from]!;
    // Both calls copy, so the list passed in as the current value stays as it was. Moving c up in
    // a, b, c takes it out at 2, leaves a, b and puts it in at 1: a, c, b.
    order = order.toSpliced(from, 1).toSpliced(from + by, 0, moved);
    draw();
    // A click on a button fires no input event of its own, and the form around the editor learns
    // of changes only by that event.
    element.dispatchEvent(new Event("input", { bubbles: true }));
    // Drawing replaced the pressed button. Focus goes to the moved entry's first button that still
    // works: up, or down once the entry is at the top.
    element.querySelectorAll("li")[from + by]?.querySelector<HTMLButtonElement>("button:not(:disabled)")?.focus();
  };
  const draw = () =>
    element.replaceChildren(
      ...order.map((id, index) => {
        const label = options.find(({ value }) => value === id)?.label ?? id;
        const up = button("↑", () => move(index, -1), "plain small square");
        const down = button("↓", () => move(index, 1), "plain small square");
        Object.assign(up, { ariaLabel: `Move ${label} up`, disabled: index === 0 });
        Object.assign(down, { ariaLabel: `Move ${label} down`, disabled: index === order.length - 1 });
        return make("li", {}, make("span", {}, label), up, down);
      }),
    );
  draw();
  return { element, value: () => order };
}

const checks = (inputs: HTMLInputElement[], options: { label: string }[]) =>
  make(
    "div",
    { className: "checks" },
    ...inputs.map((input, index) => make("label", { className: "check" }, input, ` ${options[index]!.label}`)),
  );
