import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { parseScrollPositions, type ScrollPositions } from '../../base/index.ts'

/** What a reload of the window keeps of a project's documents. */
export interface FileWorkspaceView {
  active: string
  /** By `<path>:<view kind>`. */
  scroll: ScrollPositions
}

const keyOf = (projectId: string) => `vrd:file-workspace-view:${projectId}`

export function readFileWorkspaceView(projectId: string): FileWorkspaceView {
  const { active, scroll } = fieldsOf(readRecord(projectId))
  return { active: typeof active === 'string' ? active : '', scroll: parseScrollPositions(scroll) }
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
