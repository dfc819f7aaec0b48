import { useEffect } from 'react'
import { perRevision } from '../../base/index.ts'
import { CloudComputersStore } from './cloud-computers-store.ts'

/** The last picture of the account's cloud computers, for a view that doesn't poll it. */
export const readCloudComputers = perRevision(revision => new CloudComputersStore(revision))

/** Keeps the picture polled while the view is shown. It redraws nothing: `useStore` does. */
export function useCloudComputers(revision: number, fast = false): CloudComputersStore {
  const store = readCloudComputers(revision)
  useEffect(() => store.watch(fast), [store, fast])
  return store
}
