const windowsRoot = /^(?:[a-z]:[\\/]|\\\\)/i

/** A path that doesn't lie under the root comes back as it is. */
export function relativeToRoot(path: string, root: string | undefined): string {
  if (root === undefined) return path
  const onWindows = windowsRoot.test(root)
  const slashed = (text: string) => (onWindows ? text.replaceAll('\\', '/') : text)
  const folded = (text: string) => (onWindows ? text.toLowerCase() : text)
  const prefix = `${slashed(root).replace(/\/+$/, '')}/`
  return folded(slashed(path).slice(0, prefix.length)) === folded(prefix) ? slashed(path).slice(prefix.length) : path
}

/** The path within the project, or nothing when it leads out of it. */
export function projectPathOf(path: string, root: string | undefined): string | undefined {
  const relative = relativeToRoot(path, root)
  const leadsOut = /^(?:[\\/]|[a-z]:)/i.test(relative) || relative.split(/[\\/]/).includes('..')
  return leadsOut ? undefined : relative
}
