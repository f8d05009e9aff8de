/*
 * Drives the selection with loaders that the test controls: one gives a list that the test can
 * change, the other gives promises that it settles by hand. So it checks how choices carry over
 * between loads, and what a replaced, failed or cancelled load leaves in the refs.
 */
import { expect, test } from "vitest";
import { type ReviewerOption, useReviewerSelection } from "./reviewer-selection.ts";

const option = (key: string, checked: boolean): ReviewerOption => ({ key, label: key, description: "", checked });

test("what the person chose outlives another look at who there is", async () => {
  let offered = [option("review_a", true), option("review_b", true), option("review_c", false)];
  const { load, selected, setChecked } = useReviewerSelection(async () => offered);
  await load();
  expect(selected.value).toEqual(["review_a", "review_b"]);
  setChecked("review_a", false);
  setChecked("review_b", false);
  setChecked("review_c", true);
  setChecked("review_b", true);
  expect(selected.value).toEqual(["review_c", "review_b"]);
  offered = [...offered, option("review_d", true)];
  await load();
  // The load rebuilds the selection in the order offered, so b comes before c again; a was known
  // and unchecked, while d is new and brings its own default.
  expect(selected.value).toEqual(["review_b", "review_c", "review_d"]);
});

test("only the latest look counts, also when it fails", async () => {
  const answers: PromiseWithResolvers<ReviewerOption[]>[] = [];
  const { cancel, error, load, loading, reviewers } = useReviewerSelection(() => {
    const answer = Promise.withResolvers<ReviewerOption[]>();
    answers.push(answer);
    return answer.promise;
  });
  const loads = [load(), load()];
  answers[0]!.reject(new Error("Gone."));
  await loads[0];
  // The second load has replaced the first, whose rejection therefore changes nothing.
  expect([error.value, loading.value]).toEqual([null, true]);
  answers[1]!.reject(new Error("Not now."));
  await loads[1];
  expect([error.value, loading.value]).toEqual(["Not now.", false]);

  const left = load();
  cancel();
  answers[2]!.resolve([option("review_a", true)]);
  await left;
  expect([error.value, loading.value, reviewers.value]).toEqual([null, false, []]);
});
