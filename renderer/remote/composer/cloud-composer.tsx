/*
 * Builds the lower part of a cloud session from three sources: the drafts store gives the text and
 * settings, the session store gives the queue edit and the conditions, and `open.refresh` gives
 * the snapshot with the queue. What the user does goes back through `view`, which takes the
 * typing, sending, stopping and queue actions. The components here keep no copy of that state.
 */
import { useEffect, useRef } from 'react'
import { maxRemoteTextLength } from '../../../common/remote/index.ts'
import { useDefaultEffort, useStore } from '../../base/index.ts'
import { ComposerInput, onSingleClick, PendingQueueTray } from '../../composer/index.ts'
import { Button, Icon, IconButton } from '../../ui/index.ts'
import type { OfSession } from '../conversation/cloud-item.tsx'
import type { CloudSessionStore } from '../session/cloud-session-store.ts'
import { CloudAttachmentPreview } from './attachment-preview.tsx'
import { CloudAttachmentTray } from './attachment-tray.tsx'
import { CloudComposerControls } from './composer-controls.tsx'

interface CloudComposerProps extends OfSession {
  /** Scrolls the conversation to its end. */
  onFollow: () => void
}

/**
 * Indexed by the mode of the primary button. `stop` is missing because `PrimaryButton` deals with
 * it first; any further mode needs an entry here.
 */
const submitModes = {
  saveEdit: { label: '保存队列编辑', icon: 'Check' },
  queue: { label: '加入队列', icon: 'List' },
  send: { label: '发送', icon: 'ArrowUp' },
} as const

/** The foot of a cloud session: its queue, and the box for the next message. The only view that a key redraws. */
export function CloudComposer({ view, open, onFollow }: CloudComposerProps) {
  const draft = useStore(view.drafts, () => view.drafts.of(view.drafts.keyInComposer(open.key)))
  const editing = useStore(view, state => state.editing)
  const { archived, busy, typesAhead } = useStore(view, ({ conditions }) => ({
    archived: conditions.archived,
    busy: conditions.busy,
    typesAhead: conditions.typesAhead,
  }))
  const defaultEffort = useDefaultEffort()
  // A draft without settings of its own takes the default effort and the `workspace` permission.
  // The same object goes to the controls and to `send`, so what is shown is what is sent.
  const settings = draft.settings ?? { effort: defaultEffort, permission: 'workspace' }
  const input = useRef<HTMLTextAreaElement>(null)

  // The effect depends on the id and not on the whole edit, so new text for the same message
  // doesn't set the focus again.
  const editedId = editing?.id
  useEffect(() => {
    // Focuses the box when an edit begins or `typesAhead` turns true, without letting the browser
    // scroll to it.
    if (editedId || typesAhead) input.current?.focus({ preventScroll: true })
  }, [editedId, typesAhead])

  // The text of an edit has precedence over the draft's even when it is empty, because `??` passes
  // over only null and undefined. After sending, the conversation scrolls to its end only if
  // `send` returned something truthy.
  return (
    <div>
      {!archived && <Queue view={view} open={open} onFollow={onFollow} />}
      <ComposerInput
        input={input}
        className="vrd-cloud-composer"
        text={editing?.text ?? draft.text}
        placeholder={archived ? '当前在回收站，无法输入内容。' : '描述任务，或引用项目中的文件…'}
        disabled={archived}
        maxLength={maxRemoteTextLength}
        onPasteRefused={reason => view.drafts.report(reason)}
        onText={text => view.type(text)}
        onSend={() => view.send(settings) && onFollow()}
        onFiles={files => view.addAttachments(files)}
        footer={
          <>
            <CloudComposerControls view={view} open={open} {...settings} />
            <PrimaryButton view={view} />
          </>
        }
      >
        {editing && (
          <div className="vrd-composer-banner">
            编辑待发送消息
            <Button variant="ghost" size="sm" disabled={busy} onClick={() => view.queueAction({ type: 'cancelEdit' })}>
              取消编辑
            </Button>
          </div>
        )}
        <CloudAttachmentTray view={view} open={open} />
      </ComposerInput>
    </div>
  )
}

function Queue({ view, open, onFollow }: CloudComposerProps) {
  // Before the first snapshot the queue is undefined and nothing waits. Empty lists of questions
  // or approvals count as not waiting too.
  const { queue, waitingHitl, waitingApproval } = useStore(open.refresh, ({ snapshot }) => ({
    queue: snapshot?.composer,
    waitingHitl: Boolean(snapshot?.questions?.length),
    waitingApproval: Boolean(snapshot?.approvals?.length),
  }))
  const { busy, canSend, capabilities } = useStore(view, state => state.conditions)
  // Has to stay below both `useStore` calls, since hooks must run in the same order at each
  // render.
  if (!queue || !capabilities.queue) return null
  // Tells the previews which account revision and computer to read from, as queued images are
  // known here only by the id of their upload.
  const computer = { revision: view.revision, computerId: open.target.computerId }
  return (
    <PendingQueueTray
      queue={queue}
      busy={busy}
      canSend={canSend}
      waitingHitl={waitingHitl}
      waitingApproval={waitingApproval}
      onFollow={onFollow}
      disabled={busy}
      allowSteer={false}
      onAction={action => view.queueAction(action)}
      onRemove={id => view.queueAction({ type: 'remove', id })}
      renderImage={({ id, name }) => {
        // An image that has no source in the queue gets no preview.
        const source = queue.attachmentSources[id]?.id
        return source && <CloudAttachmentPreview {...computer} name={name} source={source} />
      }}
    />
  )
}

function PrimaryButton({ view }: { view: CloudSessionStore }) {
  const { mode, enabled } = useStore(view, ({ conditions }) => conditions.primary)
  if (mode === 'stop') {
    // The button has a key of its own, so when the mode changes React mounts a new one. Otherwise
    // the stop button would turn into the submit button in place, keeping its focus.
    const onClick = onSingleClick(() => view.stop())
    return (
      <IconButton key="stop" variant="primary" label="停止任务" disabled={!enabled} onClick={onClick}>
        <Icon name="Square" size={14} data-fill />
      </IconButton>
    )
  }
  // Has no click handler: being of type `submit`, it acts through the form around it.
  return <IconButton type="submit" variant="primary" {...submitModes[mode]} disabled={!enabled} />
}
