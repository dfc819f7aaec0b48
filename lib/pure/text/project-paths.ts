/** Paths in the workbench are relative to the project's folder, which is the empty one, and joined with `/`. */

export const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1)

export const directoryOf = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf('/')))

export const joinPath = (directory: string, name: string): string => (directory ? `${directory}/${name}` : name)

export const isAtOrBelow = (path: string, top: string): boolean => path === top || path.startsWith(`${top}/`)

/** Where a path lies once `from` is called `to`. */
export const renamedPath = (path: string, from: string, to: string): string =>
  isAtOrBelow(path, from) ? to + path.slice(from.length) : path

export const isHtmlPath = (path: string): boolean => /\.html?$/i.test(path)

/** From the topmost directory down to the path itself, without the root. */
export function stepsTo(path: string): string[] {
  return path ? [...stepsTo(directoryOf(path)), path] : []
}

export function absolutePath(root: string, path: string): string {
  return path ? `${root.replace(/[\\/]+$/, '')}/${path}` : root
}
