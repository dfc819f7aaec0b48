import type { Deliverable } from '../../../common/conversation/index.ts'

const foldersOf = (path: string) => path.split(/[/\\]/).filter(Boolean).slice(0, -1)

/** The name, and as many folders as tell it from the other files of that name. */
export function deliverableLabel({ name, path }: Deliverable, files: readonly Deliverable[]): string {
  const namesakes = files.filter(file => file.name === name)
  if (namesakes.length < 2) return name
  const others = namesakes.filter(file => file.path !== path)
  const ending = (of: string, depth: number) => foldersOf(of).slice(-depth).join('/')
  let depth = 1
  while (depth < foldersOf(path).length && others.some(other => ending(other.path, depth) === ending(path, depth))) {
    depth++
  }
  return `${name} · ${ending(path, depth)}`
}
