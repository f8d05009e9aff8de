const DEVICES: Record<string, string> = {
  audio: "microphone",
  video: "camera",
};

/** What a page asks for. The shell has one name for camera and microphone, and tells beside it which of them is meant. */
export function permissionNames(permission: string, media: readonly string[] = []): string[] {
  if (permission !== "media" || media.length === 0) return [permission];
  return media.map((type) => DEVICES[type] ?? permission);
}
