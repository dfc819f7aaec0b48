import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'

/** What a reload of the window keeps of a project's documents. */
export interface FileWorkspaceView {
  active: string
  /** By `<path>:<view kind>`. */
  scroll: Record<string, { top: number; left: number }>
}

const keyOf = (projectId: string) => `vrd:file-workspace-view:${projectId}`
const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value)

export function readFileWorkspaceView(projectId: string): FileWorkspaceView {
  const { active, scroll } = fieldsOf(readRecord(projectId))
  const positions = Object.entries(fieldsOf(scroll)).flatMap(([key, position]) => {
    const { top, left } = fieldsOf(position)
    return isFiniteNumber(top) && isFiniteNumber(left)
      ? [[key, { top: Math.max(0, top), left: Math.max(0, left) }]]
      : []
  })
  return { active: typeof active === 'string' ? active : '', scroll: Object.fromEntries(positions) }
}

export function writeFileWorkspaceView(projectId: string, view: FileWorkspaceView): void {
  try {
    sessionStorage.setItem(keyOf(projectId), JSON.stringify(view))
  } catch {
    // Only a reload reads it, and then begins at the top.
  }
}

function readRecord(projectId: string): unknown {
  try {
    return parseJson(sessionStorage.getItem(keyOf(projectId)) ?? '')
  } catch {
    return undefined
  }
}
