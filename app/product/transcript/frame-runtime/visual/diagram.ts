/*
 * Runs an interactive diagram: it holds the current view, step, selection, speed and timer in one
 * closure, and rebuilds the picture and controls from them after each change. Buttons, keys, the
 * timer and the returned functions change that state and then draw. The root goes into the page
 * before the first drawing, because its width is needed for the layout. Redrawing replaces the
 * focused element too, so the drawing routine has to hand the focus on.
 */
import { drawDiagram } from "./diagram-drawing.ts";
import { type DiagramSpec, viewOf } from "./diagram-spec.ts";
import { find, html, place, svg, type Target } from "./elements.ts";

const DEFAULT_INTERVAL_MS = 2_600;
/**
 * The first is the starting speed; the speed button walks through the rest in this order and wraps
 * around.
 */
const SPEEDS = [1, 2, 0.5];
const ICONS = {
  restart: "M4 4v5h5M4.6 9a6 6 0 1 1-.6 4",
  back: "M12 4 6 10l6 6",
  play: "M6 4l10 6-10 6Z",
  pause: "M6 4v12M14 4v12",
  next: "M8 4l6 6-6 6",
};

/** Draws a diagram that the reader can step through. */
export function diagram(target: Target, spec: DiagramSpec) {
  const element = find(target);
  if (!element) throw new Error("Tarn.diagram: target not found");

  let view = viewOf(spec, 0);
  let viewIndex = 0;
  // -1 is the overview, before the first step.
  let step = -1;
  let selected: string | null = null;
  let speed = SPEEDS[0]!;
  // Undefined means paused. The controls read it to choose between Play and Pause, so stopping has
  // to reset it as well as clear the interval.
  let timer: ReturnType<typeof setInterval> | undefined;
  // Starts as null rather than empty, so that even an empty first caption counts as new.
  let shownText: string | null = null;
  let width = 0;

  const picture = html("div", { class: "t-picture" });
  const caption = html("div", { class: "t-caption", "aria-live": "polite" });
  const detail = html("p", { class: "t-detail t-muted", "aria-live": "polite" });
  const controls = html("div", { class: "t-ctl" });
  const switcher = html("div", { class: "t-seg", role: "group", "aria-label": spec.viewsLabel ?? "View" });
  const root = html("div", { class: "t-diagram" });

  // Also true for a view without steps, where both sides are -1.
  const isLast = () => step === view.steps.length - 1;

  function stop(): void {
    clearInterval(timer);
    timer = undefined;
  }
  // Keeps the step between the overview and the last one, and leaves the timer alone so that
  // playback can use it.
  function show(next: number): void {
    step = Math.max(-1, Math.min(view.steps.length - 1, next));
    draw();
  }
  // Moving by hand ends playback. The timer stops before the drawing so that the button already
  // says Play.
  function go(next: number): void {
    stop();
    show(next);
  }
  function advance(): void {
    if (isLast()) stop();
    show(step + 1);
    // The drawing just made still saw a running timer and showed Pause, so reaching the end needs
    // a second one after the stop.
    if (isLast()) {
      stop();
      draw();
    }
  }
  function run(): void {
    // Clearing first keeps a single interval alive when the speed changes during playback. At
    // double speed the default of 2600 becomes 1300 milliseconds.
    clearInterval(timer);
    timer = setInterval(advance, (spec.interval ?? DEFAULT_INTERVAL_MS) / speed);
  }
  function toggle(): void {
    if (timer !== undefined) {
      stop();
      draw();
      return;
    }
    // Play at the end starts over: from -1 the advance below lands on the first step.
    if (isLast()) step = -1;
    // The timer must exist before the advance, which draws the Pause button from it and stops it
    // at once if the first step is also the last. Advancing here spares the reader a full interval
    // of waiting.
    run();
    advance();
  }
  function chooseView(index: number): void {
    // Out of range indexes are clamped: 5 with two views gives 1, and a spec without views stays
    // at 0.
    viewIndex = Math.max(0, Math.min((spec.views?.length ?? 1) - 1, index));
    view = viewOf(spec, viewIndex);
    // The picked node may be hidden in the new view.
    selected = null;
    go(-1);
  }
  function select(id: string): void {
    // Picking the same box again lets go of it.
    selected = selected === id ? null : id;
    draw();
  }

  // The name also serves to find the button again after a redraw, so it should differ from that of
  // the other buttons.
  function button(name: string, icon: keyof typeof ICONS, press: () => void, disabled = false): HTMLButtonElement {
    const shape = svg("svg", { viewBox: "0 0 20 20", "aria-hidden": true }, svg("path", { d: ICONS[icon] }));
    const made = html("button", { type: "button", "aria-label": name, title: name, disabled: disabled || null }, shape);
    made.onclick = press;
    return made;
  }

  function drawControls(): void {
    if (view.steps.length === 0) {
      controls.replaceChildren();
      return;
    }
    const isPlaying = timer !== undefined;
    const pace = html("button", { type: "button", "aria-label": "Playback speed" }, `${speed}×`);
    pace.onclick = () => {
      speed = SPEEDS[(SPEEDS.indexOf(speed) + 1) % SPEEDS.length]!;
      // A running timer keeps its old pace until it is restarted, so the current step gets a whole
      // new interval.
      if (timer !== undefined) run();
      draw();
    };
    const dots = html("span", { class: "t-dots" });
    if (view.steps.length > 1) {
      for (const index of view.steps.keys()) {
        const label = `Go to step ${index + 1}`;
        const dot = html("button", { type: "button", "aria-label": label, "aria-current": index === step || null });
        dot.onclick = () => go(index);
        dots.append(dot);
      }
    }
    controls.replaceChildren(
      button("Restart", "restart", () => go(-1)),
      button("Previous step", "back", () => go(step - 1), step === -1),
      button(isPlaying ? "Pause" : "Play", isPlaying ? "pause" : "play", toggle),
      button("Next step", "next", () => go(step + 1), isLast()),
      pace,
      dots,
    );
  }

  function drawCaption(): void {
    const current = view.steps[step];
    // A step without text shows an empty caption and does not fall back to the summary.
    const text = current ? (current.text ?? "") : view.summary;
    const line = html("p", { class: "t-label" });
    if (current) {
      line.append(`Step ${step + 1} of ${view.steps.length}`);
      // A step without a label borrows the legend's entry for its tone. The check for a tone keeps
      // a step without one from matching a legend entry without one.
      const tag = current.label ?? spec.legend?.find(({ tone }) => tone && tone === current.tone)?.label;
      if (tag) line.append(html("span", { class: "t-tag", "data-tone": current.tone }, tag));
    } else {
      const parts = [
        view.label && `${view.label} · overview`,
        view.steps.length > 0 && "Press play or → to step through",
      ];
      line.append(parts.filter(Boolean).join(" — "));
    }
    // Only changed words are marked as new, since picking a box or resizing draws the same caption
    // again.
    const words = html("p", { class: `t-text${text === shownText ? "" : " is-new"}` });
    // Text between backticks lands at odd positions of the split and becomes code. The parts are
    // added as text, so markup in them is shown as written.
    for (const [index, part] of text.split("`").entries()) words.append(index % 2 ? html("code", {}, part) : part);
    shownText = text;
    caption.replaceChildren(...(line.textContent ? [line] : []), words);
  }

  function drawDetail(): void {
    const node = view.nodes.find(({ id }) => id === selected);
    // The hint appears only if some box has a detail to offer.
    if (node) detail.replaceChildren(html("b", {}, `${node.label ?? node.id}. `), node.detail ?? "");
    else detail.textContent = view.nodes.some((other) => other.detail) ? "Select a box for details." : "";
  }

  /** What is drawn again keeps the focus that it had. */
  function draw(): void {
    // Must be read before anything is replaced, because removing the focused element loses the
    // focus.
    const focused = root.contains(document.activeElement) ? document.activeElement : null;
    const label = focused?.getAttribute("aria-label");
    const node = focused?.getAttribute("data-node");
    const title = spec.title ?? "";
    picture.replaceChildren(drawDiagram(spec, { view, step, selected, width, title, select }));
    drawControls();
    drawCaption();
    drawDetail();
    for (const [index, option] of [...switcher.children].entries()) {
      option.setAttribute("aria-pressed", String(index === viewIndex));
    }
    // The view buttons are not rebuilt, so one of them may still hold the focus.
    if (!focused || focused.isConnected) return;
    const places = [...root.querySelectorAll<HTMLElement>("button, [data-node]")];
    // Boxes are matched by node id and buttons by label. Play turns into Pause when pressed and so
    // matches nothing; the playback button then takes the focus, as it does when a focused box has
    // vanished.
    const same = places.find((place) => (node ? place.dataset["node"] === node : place.ariaLabel === label));
    const toggled = places.find(({ ariaLabel }) => ariaLabel === "Play" || ariaLabel === "Pause");
    (same ?? toggled)?.focus();
  }

  if ((spec.views?.length ?? 0) > 1) {
    for (const [index, { label }] of spec.views!.entries()) {
      const option = html("button", { type: "button" }, label ?? `View ${index + 1}`);
      option.onclick = () => chooseView(index);
      switcher.append(option);
    }
    root.append(switcher);
  }
  root.append(picture, controls, caption, detail);
  if (spec.legend?.length) {
    const entries = spec.legend.map(({ tone = "neutral", label = "", dashed }) =>
      html("li", {}, html("i", { "data-tone": tone, class: dashed ? "is-dashed" : null }), label),
    );
    root.append(html("ul", { class: "t-legend" }, ...entries));
  }

  // One listener on the root outlasts the redraws, which replace the boxes and buttons inside it.
  root.addEventListener("keydown", (event) => {
    const { target: at, key } = event;
    if (!(at instanceof Element) || at.closest("input, select, textarea")) return;
    const id = at.getAttribute("data-node");
    // Buttons already react to Enter and Space by themselves, so only boxes are handled here.
    if (id !== null && (key === "Enter" || key === " ")) select(id);
    else if (view.steps.length > 0 && (key === "ArrowRight" || key === "ArrowLeft")) {
      go(step + (key === "ArrowRight" ? 1 : -1));
    } else return;
    // Reached only for handled keys; it keeps Space and the arrows from scrolling the page.
    event.preventDefault();
  });

  place(root, element);
  // An element outside the page has no width, so this has to follow the placing.
  width = root.clientWidth;
  draw();
  new ResizeObserver(() => {
    // Small changes are ignored, but measured against the last drawn width so that they add up:
    // from 640, 643 does nothing and 645 redraws.
    if (Math.abs(root.clientWidth - width) <= 4) return;
    width = root.clientWidth;
    draw();
  }).observe(root);

  return { go, view: chooseView };
}
