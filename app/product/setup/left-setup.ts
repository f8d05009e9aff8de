const LEFT = "tarn-local:setup-left";

/** Whoever has left the set-up once finds the same in the settings from then on. */
export function rememberSetupLeft(): void {
  localStorage.setItem(LEFT, "true");
}

export function wasSetupLeft(): boolean {
  return localStorage.getItem(LEFT) !== null;
}
