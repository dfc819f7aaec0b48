/*
 * Asks the user what to do about a storage that did not open, and turns the pressed button into a
 * choice for the caller. Copying is no answer, so the question comes back after it. When a read
 * timed out, the end of that read closes the question by itself and counts as a retry.
 */
import type { MessageBoxOptions, Shell } from '../../../../shell/index.ts'
import type { StorageFailure } from './storage-failure.ts'

export type RecoveryChoice = 'retry' | 'restart' | 'exit'

interface RecoveryQuestion {
  failure: StorageFailure
  diagnosticText: string
  /** The end of the read that timed out. */
  completion: Promise<unknown> | undefined
}

/**
 * These are positions in the `buttons` array of `messageBoxFor`, so a change of order there must
 * be made here too.
 */
const button = { goOn: 0, exit: 1, copy: 2 }

export async function showStorageRecoveryDialog(
  { dialogs, clipboard }: Pick<Shell, 'dialogs' | 'clipboard'>,
  { failure, diagnosticText, completion }: RecoveryQuestion,
): Promise<RecoveryChoice> {
  const readEnded = new AbortController()
  if (failure.failure === 'timeout') void completion?.then(() => readEnded.abort())
  while (!readEnded.signal.aborted) {
    const pressed = await dialogs.showMessageBox({ ...messageBoxFor(failure), signal: readEnded.signal })
    // An index that comes back after the abort is not the user's choice, so the signal is looked
    // at first.
    if (readEnded.signal.aborted) break
    if (pressed === button.goOn) return failure.restart ? 'restart' : 'retry'
    if (pressed !== button.copy) return 'exit'
    // The question must come back whatever the clipboard says, and the status file holds the same text.
    await clipboard.writeText(diagnosticText).catch(() => {})
  }
  return 'retry'
}

function messageBoxFor({ failure, restart, message, advice }: StorageFailure): MessageBoxOptions {
  const retryLabel = failure === 'timeout' ? '继续等待' : '重试'
  const promise = '恢复完成前不会打开账户和工作区，也不会覆盖尚未恢复的数据。'
  return {
    type: 'warning',
    title: '本地数据恢复未完成',
    message,
    detail: advice ? `${advice}\n${promise}` : promise,
    buttons: [restart ? '重新打开并恢复' : retryLabel, '退出', '复制诊断信息'],
    defaultId: button.goOn,
    cancelId: button.exit,
  }
}
