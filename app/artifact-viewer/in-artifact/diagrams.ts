// Runs in each page of an artifact that the viewer frames: a click shows a diagram in the size of the window.
const DIAGRAMS = ".mermaid svg, svg[aria-roledescription], figure svg";
const LARGEST = 8;
const STEP = 1.2;

const style = document.createElement("style");
style.textContent = `
:is(${DIAGRAMS}) { cursor: zoom-in; }
dialog.tarn-diagram { box-sizing: border-box; width: 100vw; height: 100vh; max-width: none; max-height: none; margin: 0; border: 0; padding: 24px; overflow: hidden; background: Canvas; cursor: grab; }
dialog.tarn-diagram > svg { width: 100% !important; height: 100% !important; max-width: none !important; transform-origin: 0 0; cursor: grab; }
dialog.tarn-diagram > button { position: fixed; z-index: 1; top: 12px; right: 12px; font: 14px system-ui, sans-serif; padding: 4px 12px; }
`;
document.head.append(style);

function enlarge(diagram: SVGSVGElement): void {
  const dialog = document.createElement("dialog");
  const close = document.createElement("button");
  // A copy is enlarged, so that the diagram in the page keeps its place and size.
  const copy = diagram.cloneNode(true) as SVGSVGElement;
  const { width, height } = diagram.getBoundingClientRect();
  // Without a viewBox the stretched copy would keep its drawing at the old size. A diagram shown
  // at 300 by 150 gets "0 0 300 150" and then scales with the window.
  if (!copy.hasAttribute("viewBox")) copy.setAttribute("viewBox", `0 0 ${width} ${height}`);
  dialog.className = "tarn-diagram";
  dialog.ariaLabel = "Diagram";
  close.textContent = "Close";
  close.onclick = () => dialog.close();
  // The close event comes after the button and after Escape alike, so that no used dialog stays in
  // the page.
  dialog.onclose = () => dialog.remove();
  dialog.append(close, copy);

  const view = { x: 0, y: 0, scale: 1 };
  const draw = () => {
    copy.style.transform = `translate(${view.x}px, ${view.y}px) scale(${view.scale})`;
  };
  dialog.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      // One notch from 1 gives 1.2, the next 1.44. A notch up from 7 would give 8.4 and is held at
      // 8.
      const scale = Math.min(LARGEST, Math.max(1, view.scale * (event.deltaY < 0 ? STEP : 1 / STEP)));
      // This rectangle already includes the present shift and scale. With the pointer 100px from
      // the left edge, going from 1 to 1.2 moves x by -20.
      const { left, top } = copy.getBoundingClientRect();
      // What lies under the pointer stays there.
      view.x -= (event.clientX - left) * (scale / view.scale - 1);
      view.y -= (event.clientY - top) * (scale / view.scale - 1);
      if (scale === 1) Object.assign(view, { x: 0, y: 0 });
      // Set only now, since the shifts above divide by the old scale.
      view.scale = scale;
      draw();
    },
    { passive: false },
  );
  dialog.onpointermove = ({ buttons, movementX, movementY }) => {
    // Exactly the primary button is held; a mere hover or another button moves nothing.
    if (buttons !== 1) return;
    view.x += movementX;
    view.y += movementY;
    draw();
  };
  document.body.append(dialog);
  dialog.showModal();
}

// Listening on the window lets the page's own handlers prevent the click first. The open dialog is
// left out because the copy in it can match the selector too and would open a second one.
addEventListener("click", ({ defaultPrevented, target }) => {
  if (defaultPrevented || !(target instanceof Element) || target.closest("a, button, dialog.tarn-diagram")) return;
  const diagram = target.closest<SVGSVGElement>(DIAGRAMS);
  if (diagram) enlarge(diagram);
});
