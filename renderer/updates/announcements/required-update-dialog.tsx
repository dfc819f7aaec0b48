/*
 * Blocks the app behind a dialog that says why this version can't go on and offers the ways out.
 * The user can have the policy checked again, or check for an update and, once it is ready,
 * install it. Progress isn't tracked here: it comes in through `update`, and a policy that has
 * changed comes in through the owner, which then stops rendering this.
 */
import { useState } from 'react'
import { isUpdaterBusy, type ReleasePolicy, type UpdateState } from '../../../common/updates/index.ts'
import { askDesktop } from '../../base/index.ts'
import {
  AlertDialog,
  AlertDialogContent,
  Button,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/index.ts'

interface RequiredUpdateDialogProps {
  policy: ReleasePolicy
  update: UpdateState
  onRefresh(): Promise<void>
}

/** Nothing closes it but a policy that no longer blocks. */
export function RequiredUpdateDialog({ policy, update, onRefresh }: RequiredUpdateDialogProps) {
  const { desktop } = window
  const [busy, setBusy] = useState(false)
  // `busy` covers the request sent from here, `isUpdaterBusy` the work that goes on after that
  // request has been answered. Both are needed to keep the check button disabled throughout.
  const isPreparing = busy || isUpdaterBusy(update)

  function whileBusy(request: () => Promise<unknown>) {
    setBusy(true)
    // `finally` frees the buttons after a failure too; otherwise the user would be stuck, as the
    // dialog can't be closed.
    void request().finally(() => setBusy(false))
  }

  return (
    <AlertDialog open onOpenChange={() => {}}>
      <AlertDialogContent className="vrd-announcement-dialog" lang="zh-CN">
        <DialogHeader>
          <small>Virelo Desktop</small>
          <DialogTitle>需要更新后继续使用</DialogTitle>
          <DialogDescription>{policy.reason || '当前版本已停止支持，请安装受支持的版本。'}</DialogDescription>
        </DialogHeader>
        <small>
          {`最低支持版本：${policy.min_supported_version || '—'}`}
          {policy.target_version && ` · 建议版本：${policy.target_version}`}
        </small>
        <DialogFooter>
          <Button onClick={() => whileBusy(onRefresh)}>重试策略检查</Button>
          {update.phase === 'ready' ? (
            <Button
              variant="primary"
              disabled={busy}
              onClick={() => whileBusy(() => askDesktop(desktop.installUpdate))}
            >
              更新并重启
            </Button>
          ) : (
            <Button
              variant="primary"
              disabled={isPreparing}
              onClick={() => whileBusy(() => askDesktop(desktop.checkUpdates))}
            >
              {isPreparing ? '正在准备更新…' : '检查并下载更新'}
            </Button>
          )}
        </DialogFooter>
        {update.message && <small role="status">{update.message}</small>}
      </AlertDialogContent>
    </AlertDialog>
  )
}
