import { useStore } from '../../base/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'

/** Of the requests that the project pages make, to the desktop and to cloud computers. */
export function useManagerProgress({ workbench, cloudOperations }: WorkspaceStore) {
  const local = useStore(workbench, ({ busy, error }) => ({ busy, error }))
  const cloud = useStore(cloudOperations)
  return { busy: local.busy || cloud.busy, error: local.error || cloud.error }
}
