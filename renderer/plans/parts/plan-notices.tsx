/*
 * Shows two independent notices from the store, which can stand together: a message that the user
 * may close, and a pending operation whose outcome can be checked.
 */
import { useStore } from '../../base/index.ts'
import { Button, Notice, NoticeFooter } from '../../ui/index.ts'
import type { PlansStore } from '../store/plans-store.ts'

/** The last failure, and the change whose outcome is unknown. They stand wherever the user is working. */
export function PlanNotices({ page, flush = true }: { page: PlansStore; flush?: boolean }) {
  const { message, pending, saving } = useStore(page, ({ message, pending, saving }) => ({ message, pending, saving }))
  // The pending notice has no close button and stays until the store clears pending. Its check is
  // disabled while something is being saved.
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
