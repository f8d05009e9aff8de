const LEFT = "tarn-local:setup-left";

/** Whoever has left the set-up once finds the same in the settings from then on. */
export function rememberSetupLeft(): void {
  try {
    localStorage.setItem(LEFT, "true");
  } catch (error) {
    console.warn("The next start may open the set-up again", error);
  }
}

export function wasSetupLeft(): boolean {
  return localStorage.getItem(LEFT) !== null;
}
