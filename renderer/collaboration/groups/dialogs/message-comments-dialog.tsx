/*
 * Shows the comments on one message in a dialog, with a form below them for writing another. The
 * dialog makes one CommentStore for the message and hands it to the list and the form, which don't
 * talk to each other. A press on reply in the list writes `replyTo` into the store, and the form
 * picks it up there. Text, mentions and the reply target stay in the store too, so sending needs
 * no arguments. A failure is shown once, above both parts.
 */
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import type {
  CollaborationBootstrap,
  CollaborationMessage,
  GroupMember,
  ResearchComment,
  ResearchGroupDetail,
} from '../../../../common/collaboration/index.ts'
import { useMinuteClock, useOwnedStore, useStore } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { Button, CloseButton, DialogFooter, Icon, InlineError, isEnter, Textarea } from '../../../ui/index.ts'
import { stripStickerMarkers } from '../../history/quotes.ts'
import { ConversationTime } from '../../parts/conversation-time.tsx'
import { failedActionText } from '../../service/failures.ts'
import { CommentStore } from './comment-store.ts'
import { GroupDialog } from './group-dialog.tsx'
import { PersonChoice } from './person-choice.tsx'

interface MessageCommentsDialogProps {
  principal: CollaborationBootstrap['principal']
  /**
   * May be absent. The dialog then works without members: other authors get the general label, and
   * the mention picker isn't shown.
   */
  detail?: ResearchGroupDetail
  message: CollaborationMessage
  onClose: () => void
}

/**
 * Both parts must get the same store, since it is their only link.
 */
interface PartProps {
  store: CommentStore
  authorOf: (comment: ResearchComment) => string
}

/** Another message needs another `key`. */
export function MessageCommentsDialog({ principal, detail, message, onClose }: MessageCommentsDialogProps) {
  const { translate } = useMessages('collaboration')
  const store = useOwnedStore(() => new CommentStore(message.message_id))
  const { failure } = useStore(store)
  const members = detail?.members ?? []

  // The user is looked up first, so their own name appears even without `detail`. An author who
  // isn't among the members, or whose name is empty, gets the general member label.
  function authorOf({ author_principal_id: id }: ResearchComment): string {
    const author = id === principal.id ? principal : members.find(member => member.principal_id === id)
    return author?.display_name || translate('group.member')
  }

  // A body that is empty once the sticker markers are gone falls back on a general label, so the
  // dialog still has a description.
  const description = stripStickerMarkers(message.body) || translate('group.researchResult')
  return (
    <GroupDialog wide title={translate('group.comments')} description={description} onClose={onClose}>
      {failure && <InlineError>{failedActionText(failure.cause, translate(failure.fallback))}</InlineError>}
      <CommentList store={store} authorOf={authorOf} />
      <CommentForm
        store={store}
        authorOf={authorOf}
        others={members.filter(member => member.principal_id !== principal.id)}
      />
    </GroupDialog>
  )
}

function CommentList({ store, authorOf }: PartProps) {
  const { translate } = useMessages('collaboration')
  const { comments, cursor, loading, loadingEarlier, failure } = useStore(store)
  const now = useMinuteClock()
  const list = useRef<HTMLElement>(null)
  // The last comment is taken as the newest. Earlier ones belong above the list, so loading them
  // leaves this id as it was.
  const newestId = comments.at(-1)?.comment_id
  // Scrolls to the end when the first comments arrive and when a new one is appended, but not
  // after earlier ones are loaded, which would take the reader away from them. As a layout effect
  // it runs before the browser paints, so the old position doesn't flash up.
  useLayoutEffect(() => {
    if (newestId) list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [newestId])

  return (
    <section ref={list} className="collaboration-comments" aria-label={translate('group.commentList')}>
      {cursor && (
        <Button variant="ghost" size="sm" disabled={loadingEarlier} onClick={() => store.loadEarlier()}>
          {translate(loadingEarlier ? 'direct.loadingMore' : 'group.loadEarlierComments')}
        </Button>
      )}
      {comments.map(comment => (
        <article key={comment.comment_id}>
          <header>
            <strong>{authorOf(comment)}</strong>
            {comment.parent_comment_id && <span className="vrd-badge">{translate('group.reply')}</span>}
          </header>
          <p>{comment.body}</p>
          <footer>
            <ConversationTime value={comment.created_at} now={now} />
            <Button variant="ghost" size="sm" onClick={() => store.edit({ replyTo: comment })}>
              {translate('group.replyAction')}
            </Button>
          </footer>
        </article>
      ))}
      {loading && <small role="status">{translate('group.loadingComments')}</small>}
      {!loading && !failure && comments.length === 0 && <small>{translate('group.noComments')}</small>}
    </section>
  )
}

/**
 * Every edit goes straight into the store as a partial change, so choosing a reply target or
 * ticking a member leaves the typed text alone. `others` is without the user, who therefore can't
 * mention themselves here.
 */
function CommentForm({ store, authorOf, others }: PartProps & { others: GroupMember[] }) {
  const { translate } = useMessages('collaboration')
  const { text, mentions, replyTo, sending } = useStore(store)

  function sendOnShortcut(event: KeyboardEvent): void {
    // Ctrl+Enter or Cmd+Enter sends. Enter alone and Shift+Enter are left to the text field, and
    // so is Ctrl+Shift+Enter.
    if (!isEnter(event) || event.shiftKey || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    void store.send()
  }

  return (
    <div className="collaboration-dialog-form">
      {replyTo && (
        <span className="vrd-chip collaboration-reply-target">
          <span>{translate('group.replyingTo', { name: authorOf(replyTo) })}</span>
          <CloseButton
            label={translate('group.cancelReply')}
            iconSize={14}
            onClick={() => store.edit({ replyTo: undefined })}
          />
        </span>
      )}
      {others.length > 0 && (
        <details className="collaboration-mention-picker">
          <summary>
            <Icon name="ChevronRight" size={14} />
            {translate('group.mentionMembers', { count: mentions.length })}
          </summary>
          <div className="collaboration-people">
            {others.map(({ principal_id: id, display_name: name }) => (
              <PersonChoice
                key={id}
                id={id}
                name={name}
                chosen={mentions}
                onChange={chosen => store.edit({ mentions: chosen })}
              />
            ))}
          </div>
        </details>
      )}
      <Textarea
        autoFocus
        rows={3}
        maxLength={4000}
        aria-label={translate('group.commentPlaceholder')}
        placeholder={translate('group.commentPlaceholder')}
        value={text}
        onChange={event => store.edit({ text: event.target.value })}
        onKeyDown={sendOnShortcut}
      />
      <DialogFooter>
        <small>{translate('group.commentShortcut')}</small>
        <Button variant="primary" disabled={!text.trim()} loading={sending} onClick={() => store.send()}>
          {translate(sending ? 'group.sending' : 'group.sendComment')}
        </Button>
      </DialogFooter>
    </div>
  )
}
