/*
 * Draws the controls of the message box: files, permission, model, effort, context usage, and the
 * buttons that send or stop. Choices aren't kept here; they leave as operations through
 * `onAction`, and the new values come back in `view`. The menus sit in a memoised component, while
 * the steer and primary buttons, which follow the typed text, are drawn outside it.
 */
import { memo } from 'react'
import type { ComposerOperation } from '../../../common/workbench/index.ts'
import { useStableCallback } from '../../base/index.ts'
import { Icon, IconButton, isMac } from '../../ui/index.ts'
import { AddFilesButton } from '../input/add-files-button.tsx'
import { EffortMenu, PermissionMenu } from '../menus/choice-menus.tsx'
import { ContextUsageRing } from '../menus/context-usage-ring.tsx'
import { ModelMenu } from '../menus/model-menu.tsx'
import type { ComposerFacts, ComposerView } from './composer-rules.ts'
import { confirmPermission, sessionPermissionModes } from './session-permissions.ts'
import { onSingleClick } from './single-click.ts'

export interface ComposerFooterProps {
  view: ComposerView
  facts: ComposerFacts
  accountRevision: number
  /** An operation is in flight, or the session didn't load. */
  busy: boolean
  /** Without the failed load, which another model may mend. */
  modelBusy?: boolean
  uploading: boolean
  stopping: boolean
  onFiles: (files: File[]) => void
  onAction: (operation: ComposerOperation) => void
  onStop: () => void
  /** Scrolls the conversation to its end. */
  onFollow: () => void
}

/**
 * Has an entry for each mode but `stop`, which has a button of its own.
 */
const submitModes = {
  saveEdit: { label: '保存队列编辑', icon: 'Check' },
  queue: { label: '加入队列', icon: 'List' },
  send: { label: '发送消息', icon: 'ArrowUp' },
} as const

export function ComposerFooter(props: ComposerFooterProps) {
  // A caller that doesn't tell the two apart gets the same lock on the model menu as on the rest.
  const { view, facts, accountRevision, busy, modelBusy = busy } = props
  const { locked, isPermissionDeferred, modelLockReason } = facts
  // `memo` compares props by identity. Callbacks made anew at each render would draw the menus
  // again with each typed letter.
  const onFiles = useStableCallback(props.onFiles)
  const onAction = useStableCallback(props.onAction)
  return (
    <>
      <Choices
        view={view}
        accountRevision={accountRevision}
        busy={busy}
        locked={locked}
        isPermissionDeferred={isPermissionDeferred}
        modelLockReason={modelLockReason}
        onFiles={onFiles}
        onAction={onAction}
        modelBusy={modelBusy || props.uploading}
      />
      {facts.offersSteer && (
        <IconButton
          icon="CornerUpRight"
          label="立即发送 / 调整方向"
          disabled={!facts.canSteer}
          onClick={() => {
            props.onFollow()
            onAction({ type: 'sendNow' })
          }}
        />
      )}
      <PrimaryButton {...props} />
    </>
  )
}

/**
 * `facts` is left out as a whole because it is a new object at each render, which would defeat
 * `memo`. The three facts that the menus need are passed as plain values instead.
 */
type ChoicesProps = Omit<ComposerFooterProps, 'facts' | 'uploading' | 'stopping' | 'onStop' | 'onFollow'> &
  Pick<ComposerFacts, 'locked' | 'isPermissionDeferred' | 'modelLockReason'>

/** None of it depends on the typed text, and its menus would be most of what a key costs. */
const Choices = memo(function Choices(props: ChoicesProps) {
  const { view, busy, locked, modelLockReason, onAction } = props
  // `state` may be missing. The model menu shows the queue's own choice first, and the model of
  // `state` only when the queue has none.
  const { composer: queue, state } = view
  return (
    <>
      <AddFilesButton disabled={locked} onFiles={props.onFiles} />
      <PermissionMenu
        label="本机执行权限"
        value={queue.permission}
        options={sessionPermissionModes}
        disabled={busy}
        triggerClass={queue.permission === 'workspace' ? undefined : 'vrd-wider-permission'}
        onChange={value =>
          confirmPermission(value) && onAction({ type: 'permission', value, confirmed: value !== 'workspace' })
        }
      />
      {props.isPermissionDeferred && <small>本机权限下一轮生效；网页权限已更新</small>}
      <span className="vrd-spacer" />
      <ModelMenu
        value={queue.model ?? state?.model}
        scopeKey={`${props.accountRevision}:${view.sessionId ?? ''}`}
        disabled={props.modelBusy || modelLockReason !== undefined}
        disabledReason={modelLockReason}
        onChange={value => onAction({ type: 'model', value })}
      />
      <EffortMenu value={queue.effort} disabled={locked} onChange={value => onAction({ type: 'effort', value })} />
      <ContextUsageRing usage={state?.contextUsage} />
    </>
  )
})

/**
 * Apart from the stop button, this one has no click handler: it works by submitting the form
 * around it, so a click takes the form's path.
 */
function PrimaryButton({ facts: { mode, canSend }, stopping, onStop }: ComposerFooterProps) {
  // Has to come first, since it also narrows `mode` to the keys that `submitModes` has.
  if (mode === 'stop') {
    // The box empties after a message is queued, and the stop button then appears under the
    // pointer. The second click of a double click has a `detail` of 2 and is dropped; a press by
    // keyboard has 0 and still stops the turn.
    const onClick = onSingleClick(onStop)
    return (
      <IconButton variant="primary" label="停止执行" title="停止当前执行" disabled={stopping} onClick={onClick}>
        <Icon name="Square" size={14} data-fill />
      </IconButton>
    )
  }
  const { label, icon } = submitModes[mode]
  const title = `${label}（Enter），${isMac() ? '⌘' : 'Ctrl'} Enter 换行`
  return <IconButton type="submit" variant="primary" icon={icon} label={label} title={title} disabled={!canSend} />
}
