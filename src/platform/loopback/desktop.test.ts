import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { attachToWindows, onDesktop } from "#test/desktop-tester.ts";
import { openTestPlatform, type PlatformFixture } from "#test/loopback-platform.ts";
import { describeWith } from "#test/machine.ts";
import type { TestRequest } from "./test-socket.ts";

describeWith("Chromium", "the desktop of a test", () => {
  let fixture: PlatformFixture;
  const ask = <Answer = null>(request: TestRequest) => onDesktop<Answer>(join(fixture.folder, "test.sock"), request);

  beforeAll(async () => {
    fixture = await openTestPlatform({ TARN_LOCAL_TEST_OS: "darwin", TARN_LOCAL_TEST_KEYCHAIN: "1" });
    fixture.platform.serveScheme("tarn-local", async () => {
      return new Response("<title>x</title><button>Press</button>", { headers: { "content-type": "text/html" } });
    });
  });
  afterAll(() => fixture?.close());

  test("menus, tray and Dock are read and pressed", async () => {
    const { platform } = fixture;
    const pressed = vi.fn();
    platform.setMenu([
      {
        label: "File",
        items: [
          { label: "Quit", click: pressed },
          { label: "Off", enabled: false },
        ],
      },
    ]);
    const tray = platform.tray!({ title: "Tarnwick", onClick: () => pressed("tray") });
    tray.setMenu([{ label: "Open", click: () => pressed("open") }]);
    platform.dock!.badge(3);
    expect(await ask({ do: "look" })).toMatchObject({
      menu: [{ label: "File", items: [{ label: "Quit" }, { label: "Off", enabled: false }] }],
      tray: { title: "Tarnwick", menu: [{ label: "Open" }] },
      dock: { badge: 3 },
    });
    await ask({ do: "press", in: "menu", path: ["File", "Quit"] });
    await ask({ do: "press", in: "tray", path: ["Open"] });
    await ask({ do: "click-tray" });
    expect(pressed.mock.calls.map(([first]) => first)).toEqual([undefined, "open", "tray"]);
    await expect(ask({ do: "press", in: "menu", path: ["File", "Off"] })).rejects.toThrow("cannot be pressed");
  });

  test("a dialog gets its answer whether it opens before or after", async () => {
    const { platform } = fixture;
    const question = { type: "question", message: "Sure?", buttons: ["Yes", "No"], default: 0, cancel: 1 } as const;
    const early = platform.message({ ...question, buttons: [...question.buttons] });
    expect(await ask({ do: "look" })).toMatchObject({ dialogs: [{ kind: "message", message: "Sure?" }] });
    await ask({ do: "answer", with: 0 });
    expect(await early).toBe(0);
    const answered = ask({ do: "answer", with: "/somewhere" });
    await ask({ do: "look" });
    expect(await platform.chooseFolder({ title: "Open", create: false })).toBe("/somewhere");
    await answered;
  });

  test("Playwright attaches to the very windows", async () => {
    const window = fixture.platform.createWindow({
      width: 500,
      height: 400,
      minWidth: 1,
      minHeight: 1,
      title: "Test",
      bridge: true,
      firstClick: true,
    });
    await window.load("tarn-local://app/index.html");
    const [listed] = await ask<{ target: string; title: string }[]>({ do: "windows" });
    expect(listed).toMatchObject({ title: "Test", visible: false });
    const browser = await attachToWindows(join(fixture.folder, "test.sock"));
    const page = browser
      .contexts()[0]!
      .pages()
      .find((candidate) => candidate.url().includes("app.localhost"))!;
    await page.getByText("Press").click();
    expect(await page.evaluate("typeof bridge.invoke")).toBe("function");
    await browser.close();

    const focused = new Promise<void>((resolve) => window.on("focus", resolve));
    await ask({ do: "window", target: listed!.target, step: "focus" });
    await focused;
    await ask({ do: "move-cursor", to: { x: 7, y: 8 } });
    expect(fixture.platform.cursor()).toEqual({ x: 7, y: 8 });
    window.close();
  });

  test("secrets are sealed for a test only, with a key that the next start finds", async () => {
    const { platform } = fixture;
    const sealed = await platform.keychain.encrypt("key ü");
    expect(Buffer.from(sealed).includes("key")).toBe(false);
    expect(await platform.keychain.decrypt(sealed)).toBe("key ü");
    sealed[sealed.length - 1]! ^= 1;
    expect(() => platform.keychain.decrypt(sealed)).toThrow();
    expect(platform.missing.has("keychain")).toBe(false);
  });
});
