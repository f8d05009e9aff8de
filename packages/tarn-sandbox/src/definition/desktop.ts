/*
 * Reads the `desktop` setting and, for a virtual screen, adds what it needs to the apps config.
 * `parseDesktop` fills in every default, so that the later steps find a complete `DesktopConfig`.
 * `withVirtualDesktop` then refuses clashes of names and ports before it returns a new config with
 * the service and, unless the view is off, an app for the preview. The config that it was given
 * stays as it is, and the providers `host` and `remote` pass through without additions.
 */
import type { AppConfig, AppsConfig, DesktopConfig, ServiceConfig } from "./apps-config.ts";
import { AppsYamlError } from "./apps-yaml-error.ts";
import { DESKTOP_SIDECAR_DOCKERFILE, DESKTOP_SIDECAR_IMAGE } from "./desktop-image.ts";
import { setting } from "./value-rules.ts";
import type { YamlValue } from "./yaml-document.ts";

/**
 * The order matters here and in the list below: `choice` takes the first entry when the file gives
 * none.
 */
const DESKTOP_PROVIDERS = ["virtual", "host", "remote"] as const;
const DESKTOP_OSES = ["linux", "macos", "windows"] as const;
export const DEFAULT_SCREEN = { width: 1280, height: 800 };
/**
 * One to 32 lowercase letters, digits or hyphens, without a hyphen at either end.
 */
const LABEL_RE = /^[a-z0-9](?:[a-z0-9-]{0,30}[a-z0-9])?$/;

export const DESKTOP_SERVICE = "desktop";
export const DESKTOP_VIEW_APP = "desktop-view";
const DEFAULT_PREFIX = "desktop";

/**
 * Display 0 over TCP. X11 listens on port 6000 plus the number of the display, so this and
 * `DISPLAY_PORT` must change together.
 */
export const DESKTOP_DISPLAY = "127.0.0.1:0";
const DISPLAY_PORT = 6000;
export const DESKTOP_VIEW_PORT = 6080;
export const DESKTOP_CONTROL_PORT = 6090;
export const DESKTOP_CONTROL_URL = `http://127.0.0.1:${DESKTOP_CONTROL_PORT}`;
/**
 * The type allows null so that an app's `port` or `hmrPort` can be looked up as it is. Null isn't
 * in the list, so an app without ports never clashes.
 */
const DESKTOP_PORTS: (number | null)[] = [DISPLAY_PORT, DESKTOP_VIEW_PORT, DESKTOP_CONTROL_PORT];

/** Reads `desktop`; null when the repository wants no screen. */
export function parseDesktop(value: YamlValue): DesktopConfig | null {
  if (value === null || value === false) return null;
  // `true` is read as an empty mapping, which leads to the defaults: virtual, linux, 1280x800 and
  // an automatic view.
  const settings = value === true ? new Map<string, YamlValue>() : value;
  if (!(settings instanceof Map))
    throw new AppsYamlError("desktop must be true, false, or a mapping with provider, os, screen and view.");
  const unknown = [...settings.keys()].find((key) => !["provider", "os", "screen", "view"].includes(key));
  if (unknown !== undefined)
    throw new AppsYamlError(`desktop.${unknown} is not a desktop setting. Use provider, os, screen or view.`);

  const provider = choice(setting(settings, "provider"), DESKTOP_PROVIDERS, "desktop.provider");
  const os = choice(setting(settings, "os"), DESKTOP_OSES, "desktop.os");
  // The provider is virtual by default, so `os: macos` alone is refused as well.
  if (provider === "virtual" && os !== "linux")
    throw new AppsYamlError(`desktop.os ${os} needs provider host or remote: a virtual desktop runs Linux.`);
  return {
    provider,
    os,
    screen: parseScreen(setting(settings, "screen")) ?? DEFAULT_SCREEN,
    view: parseView(setting(settings, "view")),
  };
}

/** One of the choices; the first without a value. */
function choice<Choice extends string>(value: YamlValue, choices: readonly Choice[], path: string): Choice {
  const chosen = value === null ? choices[0] : choices.find((candidate) => candidate === value);
  if (chosen === undefined) throw new AppsYamlError(`${path} must be one of ${choices.join(", ")}.`);
  return chosen;
}

function parseScreen(value: YamlValue): DesktopConfig["screen"] | null {
  if (value === null) return null;
  const size = typeof value === "string" ? /^(\d{3,4})x(\d{3,4})$/.exec(value.trim()) : null;
  const [width, height] = [Number(size?.[1]), Number(size?.[2])];
  // Text that doesn't match gives NaN for both numbers, and each comparison with NaN is false. The
  // negated form therefore refuses it too, which `width < 640 || ...` would not. "9999x9999"
  // matches the pattern and fails here.
  if (!(width >= 640 && width <= 3840 && height >= 480 && height <= 2160))
    throw new AppsYamlError("desktop.screen must be WIDTHxHEIGHT between 640x480 and 3840x2160, e.g. 1280x800.");
  return { width, height };
}

function parseView(value: YamlValue): DesktopConfig["view"] {
  if (value === null || value === true) return { kind: "auto" };
  if (value === false) return null;
  const prefix = value instanceof Map ? value.get("prefix") : null;
  // The prefix is taken as written, neither trimmed nor lowercased, so "Desk" is refused.
  if (typeof prefix !== "string" || !LABEL_RE.test(prefix))
    throw new AppsYamlError("desktop.view must be true, false, or { prefix: <lowercase label> }.");
  return { kind: "prefix", prefix };
}

/** Adds what shows a virtual screen: the service that draws it, and the app that leads the preview to it. */
export function withVirtualDesktop(config: AppsConfig): AppsConfig {
  const { desktop, apps, services } = config;
  if (desktop?.provider !== "virtual") return config;
  // The second argument leads the error to the service. Taken from the message, the setting would
  // be `desktop`.
  if (services.some(({ name }) => name === DESKTOP_SERVICE))
    throw new AppsYamlError(
      `desktop adds a service named "${DESKTOP_SERVICE}"; rename your own service with that name.`,
      `services.${DESKTOP_SERVICE}`,
    );
  // With the view off no app is added, so the repository may use the name itself.
  if (desktop.view && apps.some(({ name }) => name === DESKTOP_VIEW_APP))
    throw new AppsYamlError(
      `desktop adds an app named "${DESKTOP_VIEW_APP}"; rename your own app with that name, or set desktop.view: false.`,
      `apps.${DESKTOP_VIEW_APP}`,
    );
  // Live reload ports count too, and 6080 stays taken even with the view off.
  const blocked = apps.find(({ port, hmrPort }) => [port, hmrPort].some((used) => DESKTOP_PORTS.includes(used)));
  if (blocked)
    throw new AppsYamlError(`apps.${blocked.name} uses a port the desktop needs (${DESKTOP_PORTS.join(", ")}).`);
  return {
    ...config,
    services: [...services, desktopService(desktop)],
    apps: desktop.view ? [...apps, viewApp(desktop.view, apps)] : apps,
  };
}

/** Whether the view app of this config is the one that was added to it. */
export function addsViewApp({ desktop }: AppsConfig): boolean {
  // These are the conditions under which `withVirtualDesktop` adds the app; a change to one has to
  // reach the other.
  return desktop?.provider === "virtual" && desktop.view !== null;
}

/**
 * The geometry replaces the 1280x800 that the image sets by default. `connectionEnv` is how apps
 * and setup commands learn of the display and of the control's URL. The view's port is missing
 * from `ports` and is declared by `viewApp`.
 */
function desktopService({ screen }: DesktopConfig): ServiceConfig {
  return {
    name: DESKTOP_SERVICE,
    image: DESKTOP_SIDECAR_IMAGE,
    environment: { DESKTOP_GEOMETRY: `${screen.width}x${screen.height}` },
    ports: [String(DISPLAY_PORT), String(DESKTOP_CONTROL_PORT)],
    connectionEnv: { DISPLAY: DESKTOP_DISPLAY, TARN_DESKTOP_URL: DESKTOP_CONTROL_URL },
    healthcheck: null,
    options: null,
    managed: { dockerfile: DESKTOP_SIDECAR_DOCKERFILE },
  };
}

function viewApp(view: NonNullable<DesktopConfig["view"]>, apps: readonly AppConfig[]): AppConfig {
  // A prefix from the file wins. Otherwise, one app with a port is enough to move the screen to
  // the prefix "desktop", while a repository of workers alone gets it at "/". `apps` must be the
  // list without the view app, whose own port would always decide for the prefix.
  const prefix = view.kind === "prefix" ? view.prefix : apps.some(({ port }) => port !== null) ? DEFAULT_PREFIX : null;
  return {
    name: DESKTOP_VIEW_APP,
    dirPath: null,
    whenExists: null,
    port: DESKTOP_VIEW_PORT,
    hmrPort: null,
    routes: [prefix === null ? { kind: "path", path: "/" } : { kind: "prefix", prefix }],
    env: {},
    setup: [],
    // The service answers on the port. The preview leads to running apps only, so that one has to run.
    startup: ["exec sleep infinity"],
    health: [{ kind: "tcp", port: DESKTOP_VIEW_PORT }],
    secretsFrom: [],
    secrets: {},
    needs: [DESKTOP_SERVICE],
  };
}
