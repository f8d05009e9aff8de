/*
 * Runs the wireframe's page: it styles utility classes, starts Alpine with the components, shows
 * pins and tells the parent window how high the page is. New markup arrives by message and is
 * morphed into the live root, so elements that match keep their place and state.
 */
import collapse from "@alpinejs/collapse";
import focus from "@alpinejs/focus";
import morph from "@alpinejs/morph";
import Alpine from "alpinejs";
import { type FromWireframe, LIVE_ROOT_ID, type ToWireframe } from "../../wireframe/frame-messages.ts";
import { reportHeight } from "../report-height.ts";
import { AnnotationLayer } from "./annotation-layer.ts";
import { twState, twStepper, twToggleList } from "./components.ts";
import { twModal } from "./modal.ts";
import { twTable } from "./table.ts";
import { twTabs } from "./tabs.ts";
import { styleUtilityClasses } from "./utility-classes.ts";

const tell = (message: FromWireframe) => parent.postMessage(message, "*");

const heightOfPage = () => Math.max(document.body.offsetHeight, document.body.scrollHeight);

const isStyled = styleUtilityClasses();
const root = document.getElementById(LIVE_ROOT_ID);
const annotations = new AnnotationLayer(tell);

addEventListener("message", ({ source, data }: MessageEvent<ToWireframe | null>) => {
  // The application's own window speaks past the page between them.
  if (source !== top || typeof data !== "object" || data === null) return;
  if ("__tarnWireframeAnnotations" in data) {
    annotations.show(data.__tarnWireframeAnnotations, data.picking);
  } else if ("__tarnWireframeUpdate" in data && root) {
    // The shallow copy carries the root's own attributes, so the morph changes only what lies
    // inside.
    const next = root.cloneNode(false) as HTMLElement;
    next.innerHTML = data.html;
    // With a key or an id, an element is matched by it even after its siblings have moved.
    Alpine.morph(root, next.outerHTML, { key: (element) => element.getAttribute("data-tw-key") || element.id });
    // The last height waits for the styles of classes that this update brought.
    if (data.final) void isStyled().then(() => tell({ __twireframe: true, height: heightOfPage(), final: true }));
  }
});

// The frame submits nothing, and says nothing about it either.
addEventListener("submit", (event) => event.preventDefault());

// Plugins and components have to be registered before start, which sets up the components found in
// the page.
Alpine.plugin(morph);
Alpine.plugin(focus);
Alpine.plugin(collapse);
for (const [name, create] of Object.entries({ twStepper, twTabs, twModal, twTable, twToggleList, twState })) {
  Alpine.data(name, create);
}
Object.assign(window, { Alpine });
Alpine.start();

// Without its styles the page has another height.
void isStyled().then(() => reportHeight(heightOfPage, document.body, (height) => tell({ __twireframe: true, height })));
