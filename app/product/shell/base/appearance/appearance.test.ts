/*
 * Runs createAppearance against a fake machine whose windows share one storage map, one scripted
 * bridge and one list of mode queries. Nothing changes the mode by itself: setMode calls the
 * listener that each window registered, so the outcome can be checked right after the call. The
 * tests cover following the system, a choice that spreads to a second window, and a storage that
 * throws on every access.
 */
import { expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import { createAppearance } from "./appearance.ts";

/** A machine whose mode and storage all of its windows share, as main does it. */
function machine({ dark = false, stored = null as string | null } = {}) {
  const queries: { matches: boolean; changed: () => void }[] = [];
  const values = new Map(stored ? [["tarn:theme", stored]] : []);
  const bridge = scriptedBridge({ "app.setThemeSource": () => null });
  return {
    bridge,
    values,
    // Sets matches before it calls the listener, because the window reads the query again and gets
    // no event to look at.
    setMode(next: boolean) {
      for (const query of queries) {
        query.matches = next;
        query.changed();
      }
    },
    openWindow(storage = { getItem: (key: string) => values.get(key) ?? null, setItem: values.set.bind(values) }) {
      const classes = new Set<string>();
      const classList = { toggle: (name: string, on: boolean) => (on ? classes.add(name) : classes.delete(name)) };
      const query = {
        matches: dark,
        // Does nothing until a window listens, and again once it has stopped, so setMode can call
        // it at any time.
        changed: () => {},
        addEventListener: (_type: string, listener: () => void) => {
          query.changed = listener;
        },
        removeEventListener: () => {
          query.changed = () => {};
        },
      };
      queries.push(query);
      const root = { classList, style: {} };
      const appearance = createAppearance({ bridge, matchMedia: () => query, storage, root } as never);
      return { ...appearance, isDark: () => classes.has("dark") };
    },
  };
}

test("follows the system until the person chooses", async () => {
  const mac = machine({ dark: true });
  const scope = effectScope();
  const window = scope.run(() => mac.openWindow())!;
  expect(window.isDark()).toBe(true);
  mac.setMode(false);
  expect(window.isDark()).toBe(false);
  window.setPreference("dark");
  expect([window.isDark(), mac.values.get("tarn:theme")]).toEqual([true, "dark"]);
  // One request comes from creating the window, while the preference is still system, and one from
  // choosing dark.
  await vi.waitUntil(() => mac.bridge.requests("app.setThemeSource").length === 2);
  expect(mac.bridge.requests("app.setThemeSource")).toEqual([{ source: "system" }, { source: "dark" }]);

  window.setPreference("system");
  // Stopping the scope removes the listener. The dark mode set next is therefore not read, and
  // resolved stays at light, the mode seen last.
  scope.stop();
  mac.setMode(true);
  expect(window.resolved.value).toBe("light");
});

test("a choice in one window reaches the others with the mode that main sets", () => {
  const mac = machine({ stored: "light" });
  const [window, other] = [mac.openWindow(), mac.openWindow()];
  window.setPreference("dark");
  // The other window reads the storage again when the mode changes. It finds dark where it had
  // read light before, and takes that over.
  mac.setMode(true);
  expect([other.preference.value, other.isDark()]).toEqual(["dark", true]);
});

test("a page that may store nothing keeps its choice", () => {
  const refuse = () => {
    throw new Error("Denied");
  };
  const mac = machine({ stored: "neon" });
  const window = mac.openWindow({ getItem: refuse, setItem: refuse as never });
  expect(window.preference.value).toBe("system");
  window.setPreference("dark");
  // The change makes the window read its storage once more. That read throws and counts as null,
  // which must not replace the choice.
  mac.setMode(true);
  expect(window.preference.value).toBe("dark");
});
