/*
 * Polls the desktop side for the old plans that still have to move and shows its message in a
 * notice, which is gone at zero.
 */
import { useEffect, useState } from 'react'
import { askDesktop, ViewTimers } from '../../base/index.ts'
import { Notice } from '../../ui/index.ts'
import { pollIntervalMs } from '../store/plans-store.ts'

/** Follows the move of this computer's old plans to the cloud, for as long as it is mounted. */
export function PlanMigrationNotice({ revision }: { revision: number }) {
  const [text, setText] = useState('')
  useEffect(() => {
    const shown = new AbortController()
    async function ask() {
      const status = await askDesktop(() => window.desktop.cloudPlanMigration({ kind: 'status', revision }))
      // A late answer, after unmounting or for a former revision, is dropped. A failed one leaves
      // the last text standing until the next poll.
      if (!status.ok || shown.signal.aborted) return
      const { remaining, message } = status.value
      setText(remaining === 0 ? '' : message || '旧计划正在自动同步到云端。')
    }
    void ask()
    new ViewTimers(shown.signal).every(pollIntervalMs, ask)
    return () => shown.abort()
  }, [revision])
  if (!text) return null
  return (
    <Notice flush icon="CloudUpload">
      <span>{text}</span>
    </Notice>
  )
}
