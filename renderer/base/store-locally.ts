/** Keeps a convenience for the next start, or forgets it. A full storage costs that convenience and nothing else. */
export function storeLocally(key: string, value: string | undefined): void {
  try {
    // Removed first, so that the old value can't outlive a write that fails.
    localStorage.removeItem(key)
    if (value !== undefined) localStorage.setItem(key, value)
  } catch {
    // What the user just did has worked, and must not look as if it had failed.
  }
}
