/*
 * Keeps a window's state in plain public fields, so a test can read what the code under test did
 * and set what it should find. Methods change those fields or record their argument, without
 * drawing or loading anything. In the other direction, a test plays the user or the page by
 * calling emit(), openWindow() or navigate(), which reach the listeners registered before.
 */
import type { AppWindow, Rect, WindowEvent } from "#platform/types.ts";
import { Emitter } from "#shared/emitter.ts";

/** A window without a page. It remembers its state, what it loaded, and what was run in it. */
export class FakeWindow implements AppWindow {
  area: Rect = { x: 0, y: 0, width: 1_280, height: 860 };
  destroyed = false;
  visible = false;
  minimised = false;
  focused = false;
  ghost = false;
  title = "";
  readonly loaded: string[] = [];
  readonly scripts: string[] = [];
  reloads = 0;
  readonly #events: Record<WindowEvent, Emitter<[]>> = {
    painted: new Emitter(),
    focus: new Emitter(),
    closed: new Emitter(),
    "leaving-page": new Emitter(),
    crashed: new Emitter(),
  };
  openWindow: (url: string) => void = () => {};
  /**
   * Allows every address until onNavigate() puts the application's rule here.
   */
  navigate: (url: string) => boolean = () => true;

  async load(url: string): Promise<void> {
    this.loaded.push(url);
  }

  reload(): void {
    this.reloads += 1;
  }

  async run<T>(script: string): Promise<T> {
    this.scripts.push(script);
    // The script is recorded but not evaluated, so callers get undefined whatever type they
    // expect.
    return undefined as T;
  }

  post(): void {}

  show(activate: boolean): void {
    this.visible = true;
    // Showing without activating also takes the focus away from a window that had it.
    this.focused = activate;
  }

  hide(): void {
    this.visible = false;
  }

  focus(): void {
    this.focused = true;
  }

  restore(): void {
    this.minimised = false;
  }

  close(): void {
    // Set before the event, so listeners to "closed" already see a destroyed window.
    this.destroyed = true;
    this.emit("closed");
  }

  setTitle(title: string): void {
    this.title = title;
  }

  state(): ReturnType<AppWindow["state"]> {
    const { destroyed, visible, minimised, focused, area } = this;
    // The content is as large as the whole area, as there is no frame or title bar to subtract.
    return { destroyed, visible, minimised, focused, zoom: 1, content: { width: area.width, height: area.height } };
  }

  bounds(): Rect {
    return this.area;
  }

  setBounds(bounds: Rect): void {
    this.area = bounds;
  }

  setGhost(on: boolean): void {
    this.ghost = on;
  }

  capture(): ReturnType<AppWindow["capture"]> {
    return Promise.reject(new Error("There is no page to capture."));
  }

  onOpenWindow(listener: (url: string) => void): void {
    this.openWindow = listener;
  }

  onNavigate(rule: (url: string) => boolean): void {
    this.navigate = rule;
  }

  on(event: WindowEvent, listener: () => void): void {
    this.#events[event].on(listener);
  }

  onPageTitle(): void {}

  emit(event: WindowEvent): void {
    this.#events[event].tell();
  }
}
