/*
 * Shows how a save stands and offers the ways on that fit it. Everything but the typed name comes
 * from the store's state, and the buttons answer through onRetry and onClose. A taken name can be
 * changed or, if a file holds it, become a new version; another refusal or a partly finished
 * folder gets a plain retry.
 */
import { useState } from 'react'
import type { FolderSaveResult } from '../../../common/drive/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  InlineError,
  Input,
} from '../../ui/index.ts'
import type { CloudSaveState, RetryOption } from './cloud-save-store.ts'

interface SaveToCloudDriveDialogProps {
  state: CloudSaveState
  onRetry: (option?: RetryOption) => void
  onClose: () => void
}

/** A save that hasn't become a transfer task: it is still asked for, was refused, or is summed up. */
export function SaveToCloudDriveDialog({ state, onRetry, onClose }: SaveToCloudDriveDialogProps) {
  const { request, busy, refusal, result } = state
  // Read from the request only when the dialog mounts, so a name typed here stays in the field
  // while a retry runs.
  const [name, setName] = useState(request.destinationName ?? '')
  const failures = result?.failures ?? []
  const nameIsTaken = refusal?.code === 'CLOUD_NAME_EXISTS'
  // A new version needs the id of the existing file, so the kind alone isn't enough. If a folder
  // holds the name, only the rename is offered.
  const takenByFile = refusal?.details?.existing_kind === 'file' && typeof refusal.details.existing_node_id === 'string'
  // A running save can't be closed. Its state has no refusal and no result either, so the retry
  // buttons are gone until the answer comes and a second click can't start another save.
  return (
    <Dialog open onOpenChange={() => !busy && onClose()}>
      <DialogContent className="cloud-save-result-dialog" aria-label="保存到云盘结果" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>保存到云盘</DialogTitle>
          <DialogDescription title={request.sourcePath}>{request.sourcePath || '项目根目录'}</DialogDescription>
        </DialogHeader>
        {refusal ? <InlineError>{refusal.message}</InlineError> : <p role="status">{statusOf(state)}</p>}
        {failures.length > 0 && <Failures failures={failures} />}
        {nameIsTaken && (
          <Field
            className="cloud-save-rename"
            label="另存为新名称"
            help="不会覆盖已有文件或文件夹；清空后将返回目标选择器。"
          >
            {control => (
              <Input
                {...control}
                value={name}
                maxLength={255}
                placeholder="输入新的云盘名称"
                onChange={event => setName(event.target.value)}
              />
            )}
          </Field>
        )}
        <DialogFooter>
          <Button variant="secondary" disabled={busy} onClick={onClose}>
            关闭
          </Button>
          {nameIsTaken && takenByFile && (
            <Button variant="secondary" onClick={() => onRetry({ createVersion: true })}>
              创建新版本
            </Button>
          )}
          {nameIsTaken && (
            <Button variant="primary" disabled={!name.trim()} onClick={() => onRetry({ destinationName: name.trim() })}>
              改名后重试
            </Button>
          )}
          {!nameIsTaken && (refusal || failures.length > 0) && (
            <Button variant="primary" onClick={() => onRetry()}>
              {refusal ? '重试' : '重试未完成项'}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The order matters, as a busy save has no result yet and would otherwise read as finished. With 8
 * of 10 done and 2 failures the text gives 8 / 10 and adds the 2; without failures it ends after
 * the total.
 */
function statusOf({ busy, result }: CloudSaveState): string {
  if (busy) return '正在检查文件并保存，请稍候…'
  if (!result) return '保存完成。'
  const { completed, total, failures } = result
  return `已保存 ${completed} / ${total} 项${failures.length > 0 ? `，${failures.length} 项未完成。` : '。'}`
}

/**
 * The list is only for reading. A retry sends the same source and place again, not these paths,
 * and each path serves as a React key, so it should occur once.
 */
function Failures({ failures }: Pick<FolderSaveResult, 'failures'>) {
  return (
    <>
      <small>重试会继续未完成项。重新打开应用后，也可再次选择同一文件夹和云盘位置继续，进度保留 7 天。</small>
      <ul className="cloud-save-failures">
        {failures.map(({ path, message }) => (
          <li key={path}>
            <strong>{path}</strong> {message}
          </li>
        ))}
      </ul>
    </>
  )
}
