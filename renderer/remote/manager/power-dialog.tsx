/*
 * Renders the confirmation for starting or stopping a computer and leaves all decisions about
 * sending to `PowerStore`. The store's state is boiled down to three situations: idle, confirming,
 * and an unsettled operation that waits for a retry. They decide the button labels, which hints
 * appear and whether the primary button works. Closing goes straight to the caller's `onClose`,
 * while the store calls the same function itself once the action is applied.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
} from '../../ui/index.ts'
import { isPossible, type PowerDependencies, PowerStore, powerWords } from './power-store.ts'

/**
 * `needless` is shown after a successful read has found the action not possible, so it must not be
 * worded as a failure.
 */
const texts = {
  start: { help: '启动后即可继续使用这台电脑中的项目。', needless: '电脑已经启动或正在切换状态，无需再次开机。' },
  stop: {
    help: '关机会结束这台电脑上的运行任务，已保存的项目文件保留。',
    needless: '电脑已停止或正在关机，无需再次提交。',
  },
}

export function CloudPowerDialog(props: PowerDependencies) {
  const { action, onClose } = props
  const power = useOwnedStore(() => new PowerStore(props))
  const state = useStore(power)
  const { computer, terms, isRead, confirming, note, error } = state
  const word = powerWords[action]
  // False until the state has been read. After that, a stop is possible unless the computer is
  // `stopped` or `stopping`.
  const possible = isPossible(action, state)
  // A retry doesn't depend on `possible`: the computer may already be changing because of the very
  // operation that is to be repeated.
  const retryWaits = state.operation !== undefined && !confirming
  const isIdle = !confirming && !retryWaits

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{word}确认</DialogTitle>
          <DialogDescription>{computer.name}</DialogDescription>
        </DialogHeader>
        <p>{texts[action].help}</p>
        {terms && (
          <small>
            {terms.mode === 'shadow'
              ? '本次启动仅进行内部用量计量。'
              : '开机后按运行时长使用智能体额度，关机后停止计算运行用量。'}
          </small>
        )}
        {isIdle && !isRead && !error && <small role="status">正在核对电脑状态…</small>}
        {isIdle && isRead && !possible && <small role="status">{texts[action].needless}</small>}
        {note && <p role="status">{note}</p>}
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          {isIdle && !isRead && error && <Button onClick={() => power.refresh()}>刷新状态</Button>}
          <Button variant="secondary" onClick={onClose}>
            {isIdle ? '取消' : '关闭'}
          </Button>
          <Button variant="primary" disabled={confirming || !(retryWaits || possible)} onClick={() => power.confirm()}>
            {confirming ? '正在确认…' : retryWaits ? '重试原操作' : `确认${word}`}
          </Button>
        </DialogFooter>
        <CloseButton label={`关闭${word}确认`} data-slot="dialog-close" onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}
