/** What one view has selected from a state. It stays the same object for as long as it holds the same data. */
export class Selection<State, Selected> {
  private last?: { state: State; select: unknown; selected: Selected; shown: Selected }

  read(state: State, select: (state: State) => Selected): Selected {
    const { last } = this
    // React reads twice and draws again until both agree, which a selected function or `Set` never would.
    if (last?.state === state && last.select === select) return last.shown
    const selected = select(state)
    // Compared with the newest selection, not the shown one: that shares its unchanged parts, which end the walk.
    const shown = last && isSameData(last.selected, selected) ? last.shown : selected
    this.last = { state, select, selected, shown }
    return shown
  }
}

/** Arrays and plain objects count by what they hold, everything else by identity. */
function isSameData(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((item, index) => isSameData(item, other[index]))
  }
  if (!isPlainObject(one) || !isPlainObject(other)) return false
  const keys = Object.keys(one)
  return (
    keys.length === Object.keys(other).length && keys.every(key => key in other && isSameData(one[key], other[key]))
  )
}

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype
}
