import { useOwnedStore, useStableCallback } from '../../base/index.ts'
import { CloudSidebarOperationRunner, type SidebarOperationListeners } from './sidebar-operation-runner.ts'

/** For a view that is keyed by the account revision. */
export function useCloudSidebarOperation(revision: number, listeners: SidebarOperationListeners) {
  const onCatalog = useStableCallback(listeners.onCatalog)
  const onCreated = useStableCallback(listeners.onCreated)
  return useOwnedStore(() => new CloudSidebarOperationRunner(revision, { onCatalog, onCreated }))
}
