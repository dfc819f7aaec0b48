let hadNetwork = false

/** A machine that never had a network says "offline" although its own services answer. Only losing one counts. */
export function isOnline(): boolean {
  hadNetwork ||= navigator.onLine
  return navigator.onLine || !hadNetwork
}
