/*
 * Shows the share dialog and ties its parts to one PickerStore. The host picks the identity of the
 * picker, SharePicker owns the store and passes it newer inputs, and Steps subscribes to it. At
 * every render Steps makes one review and gives it to the parts with the state, so they judge by
 * the same facts. Changes go back through the store, while closing, opening the records and
 * stopping a sending go to the callbacks in the inputs.
 */
import { useLayoutEffect, useState } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, CloseButton, Dialog, DialogContent, DialogFooter, DialogTitle } from '../../ui/index.ts'
import { ContentChooser, type PickerPartProps } from './content-chooser.tsx'
import type { SharePickerProps } from './picker-state.ts'
import { PickerStore } from './picker-store.ts'
import { findRecipient, reviewChoices } from './review-choices.ts'
import { PermissionMenu, ShareOptionFields } from './share-options.tsx'
import { RecipientAvatar, ShareRecipientList } from './share-recipient-list.tsx'
import './picker.css'

/** Choices made for one account or source must never be sent for another. */
export function SharePickerHost(props: SharePickerProps) {
  // A new key makes React drop the old picker with its store. JSON keeps the three values apart,
  // where plain joining could make 'a' + 'bc' equal 'ab' + 'c'. The revision of the source is left
  // out: a change there keeps the choices, and the review compares it with seenRevision.
  return <SharePicker key={JSON.stringify([props.accountRevision, props.source.kind, props.source.id])} {...props} />
}

function SharePicker(inputs: SharePickerProps) {
  // The store is built from the first inputs; later ones reach it through follow.
  const picker = useOwnedStore(() => new PickerStore(inputs))
  // Runs after the commit but before the browser paints, so the store hears of new inputs before
  // the user sees that frame.
  useLayoutEffect(() => picker.follow(inputs), [picker, inputs])
  return (
    <Dialog open onOpenChange={() => inputs.onClose()}>
      <DialogContent size="lg" showCloseButton={false}>
        <header className="vrd-bar">
          <DialogTitle>发送给</DialogTitle>
          <span className="vrd-spacer" />
          <CloseButton label="关闭分享" onClick={() => inputs.onClose()} />
        </header>
        <Steps picker={picker} />
      </DialogContent>
    </Dialog>
  )
}

/** Side by side where there is room, else one after the other. */
function Steps({ picker }: { picker: PickerStore }) {
  // Subscribing here rather than in SharePicker means that a change of choice renders the steps
  // and not the dialog around them.
  const state = useStore(picker)
  // Both panes are rendered at either step, and the step reaches them as data attributes. Going
  // back and forth therefore loses neither the search text nor the scroll position held in the
  // recipient list.
  const [step, setStep] = useState<'recipients' | 'content'>('recipients')
  const { inputs, recipientKeys, phase } = state
  const review = reviewChoices(state)
  // Anything but 'choosing' locks the choices, so an unconfirmed sending does too. Cancel and
  // close stay usable.
  const parts = { picker, state, review, locked: phase !== 'choosing' }
  const isFirstStep = step === 'recipients'
  return (
    <>
      <div className="vrd-split" data-narrow={isFirstStep ? 'side' : 'main'} data-step={step}>
        <ShareRecipientList
          recipients={inputs.recipients}
          recent={inputs.recentRecipients}
          chosenKeys={recipientKeys}
          maxRecipients={review.limits.maxRecipients}
          disabled={parts.locked}
          onToggle={picker.toggleRecipient}
        />
        <div className="vrd-pane vrd-share-choices">
          <ChosenRecipients {...parts} />
          <ContentChooser {...parts} />
          <ShareOptionFields {...parts} />
          <NoticeLine {...parts} />
        </div>
      </div>
      <DialogFooter>
        <PermissionMenu {...parts} />
        <span className="vrd-spacer" />
        <Button onClick={() => inputs.onClose()}>取消</Button>
        <Button
          variant={isFirstStep ? 'primary' : 'secondary'}
          className="vrd-narrow"
          disabled={isFirstStep && recipientKeys.length === 0}
          onClick={() => setStep(isFirstStep ? 'content' : 'recipients')}
        >
          {isFirstStep ? '下一步' : '上一步'}
        </Button>
        <Button
          variant="primary"
          className="vrd-share-send"
          data-step={step}
          disabled={!review.canSend}
          onClick={() => picker.submit()}
        >
          {phase === 'submitting' ? '正在提交' : `发送给 ${recipientKeys.length} 个`}
        </Button>
      </DialogFooter>
    </>
  )
}

function ChosenRecipients({ picker, state: { recipientKeys, inputs }, locked }: PickerPartProps) {
  return (
    <fieldset className="vrd-share-chosen" aria-label="已选接收方" disabled={locked}>
      {recipientKeys.map(key => {
        // A recipient may have gone from the list since it was chosen. Its chip stays, without a
        // picture, because removing the key is how the user clears the problem that blocks
        // sending.
        const recipient = findRecipient(inputs.recipients, key)
        return (
          <span key={key} className="vrd-chip">
            {recipient && <RecipientAvatar recipient={recipient} size={20} />}
            <span>{recipient?.name ?? '已失效的接收方'}</span>
            <CloseButton
              label={`移除接收方：${recipient?.name ?? '已失效'}`}
              title="移除接收方"
              iconSize={14}
              onClick={() => picker.toggleRecipient(key)}
            />
          </span>
        )
      })}
      {recipientKeys.length === 0 && <small>尚未选择接收方</small>}
    </fieldset>
  )
}

/**
 * The text comes from the review and the buttons from the phase. A button also needs its callback,
 * so a caller that gives none gets the text alone.
 */
function NoticeLine({ state: { phase, inputs }, review }: PickerPartProps) {
  const { onOpenJobs, onCancelSending } = inputs
  return (
    <div role="status" className="vrd-share-notice">
      {review.notice}
      {phase === 'unconfirmed' && onOpenJobs && (
        <Button size="sm" onClick={() => onOpenJobs()}>
          查看分享记录
        </Button>
      )}
      {phase === 'submitting' && onCancelSending && (
        <Button size="sm" onClick={() => onCancelSending()}>
          停止剩余发送
        </Button>
      )}
    </div>
  )
}
