import { useEffect, useState } from 'react'
import { askDesktop, useStore, ViewTimers } from '../../base/index.ts'
import { Button, Notice, NoticeFooter } from '../../ui/index.ts'
import { type PlansStore, pollIntervalMs } from './plans-store.ts'

/** The last failure, and the change whose outcome is unknown. They stand wherever the user is working. */
export function PlanNotices({ page, flush = true }: { page: PlansStore; flush?: boolean }) {
  const { message, pending, saving } = useStore(page, ({ message, pending, saving }) => ({ message, pending, saving }))
  return (
    <>
      {message && (
        <Notice role="alert" flush={flush} onClose={() => page.dismissMessage()}>
          <span>{message}</span>
        </Notice>
      )}
      {pending && (
        <Notice tone="warning" icon="CircleAlert" flush={flush}>
          <span>上一次操作正在核对。</span>
          <NoticeFooter>
            <Button size="sm" disabled={saving} onClick={() => page.verifyEarlierOperation()}>
              核对原操作
            </Button>
          </NoticeFooter>
        </Notice>
      )}
    </>
  )
}

/** Follows the move of this computer's old plans to the cloud, for as long as it is mounted. */
export function PlanMigrationNotice({ revision }: { revision: number }) {
  const [text, setText] = useState('')
  useEffect(() => {
    const shown = new AbortController()
    async function ask() {
      const status = await askDesktop(() => window.desktop.cloudPlanMigration({ kind: 'status', revision }))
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
