import { useEffect } from 'react'
import { perRevision, useStore } from '../store/index.ts'
import { onWindowEvent } from '../window-events.ts'
import type { CloudWorkspace } from './cloud-read-marks.ts'
import { CloudReadMarksStore } from './cloud-read-marks-store.ts'

/** Read at once: without them every finished session counts as unread, whichever view shows it first. */
export const cloudReadMarksOf = perRevision(revision => {
  const store = new CloudReadMarksStore(window.desktop, revision)
  void store.retry()
  return store
})

/** For the one view that reads the marks and keeps them up to date with the cloud computers. */
export function useCloudSessionReadMarks(revision: number, workspaces: CloudWorkspace[]): CloudReadMarksStore {
  const store = cloudReadMarksOf(revision)
  useEffect(() => store.follow(workspaces), [store, workspaces])
  useEffect(() => {
    void store.retry()
    return onWindowEvent('focus', () => void store.retry())
  }, [store])
  return store
}

/** For every other view: the marks as that one has left them. */
export function useCloudReadMarkRecords(revision: number) {
  return useStore(cloudReadMarksOf(revision), ({ records, loaded }) => ({ records, loaded }))
}
