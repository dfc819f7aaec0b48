/** Nothing supplies citation records yet, so the markers in an answer are dropped. */
export function citationsEnabled(): boolean {
  return false
}
