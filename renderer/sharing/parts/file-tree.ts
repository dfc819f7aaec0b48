import { directoryOf, nameOf, stepsTo } from '../../../lib/pure/text/project-paths.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'

export interface TreeItem {
  /** Segments joined by `/`. */
  path: string
  kind: 'file' | 'directory'
  size?: number
}

export interface TreeNode extends TreeItem {
  name: string
  /** The items at and below it. A folder that only the tree has added isn't one of them. */
  covered: string[]
  children: TreeNode[]
}

const nodeOf = (item: TreeItem): TreeNode => ({
  ...item,
  name: withoutDirectionMarks(nameOf(item.path)),
  covered: [],
  children: [],
})

/** Returns the top level. Folders that the items imply but don't name come after them. */
export function buildFileTree(items: readonly TreeItem[]): TreeNode[] {
  const nodes = new Map(items.map(item => [item.path, nodeOf(item)]))
  for (const { path } of items) {
    for (const holder of stepsTo(path)) {
      const node = nodes.get(holder) ?? nodeOf({ path: holder, kind: 'directory' })
      node.covered.push(path)
      nodes.set(holder, node)
    }
  }
  const top: TreeNode[] = []
  for (const node of nodes.values()) {
    const parent = directoryOf(node.path)
    const siblings = parent ? nodes.get(parent)?.children : top
    siblings?.push(node)
  }
  return top
}

export function tickOf(chosen: number, all: number): boolean | 'mixed' {
  return chosen > 0 && (chosen === all || 'mixed')
}
