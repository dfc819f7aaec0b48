/** Keeps one value beyond the views that use it, until another account revision asks. */
export function perRevision<Value>(make: (revision: number) => Value): (revision: number) => Value {
  let kept: { revision: number; value: Value } | undefined
  return revision => {
    if (kept?.revision !== revision) kept = { revision, value: make(revision) }
    return kept.value
  }
}
