// biome-ignore-all lint/suspicious/noArrayIndexKey: a share never changes, and its messages and parts have no ids.
import type { ReceivedMessage, ReceivedPart, ReceivedShareContent } from '../../../common/sharing/index.ts'
import { Button, Icon } from '../../ui/index.ts'
import { formatShareTime } from '../parts/formats.ts'
import { ShareText } from '../parts/share-text.tsx'
import type { SharePlace } from './read-share.ts'
import { ReceivedShareImage } from './received-share-image.tsx'
import { SharedFilesView } from './shared-files-view.tsx'

/**
 * Passed down unchanged from the viewer to the single message part, since images and files need
 * the place to be fetched and the content to be looked up in.
 */
export interface SharedContentProps {
  place: SharePlace
  content: ReceivedShareContent
  /** Absent at the deepest level. */
  onOpenRecord?: (index: number) => void
}

/**
 * Gives each conversation a section with its messages in the order received. A lone conversation
 * gets a general heading, and only when there are several do their own titles tell them apart.
 */
export function SharedConversations(props: SharedContentProps) {
  const { conversations } = props.content
  return conversations.map(({ title, messages }, index) => (
    <section key={index}>
      <header className="vrd-share-line">
        <h4>{conversations.length === 1 ? '对话内容' : title}</h4>
        <small>{`${messages.length} 条消息`}</small>
      </header>
      <ol className="vrd-share-timeline">
        {messages.map((message, index) => (
          <Message key={index} message={message} {...props} />
        ))}
      </ol>
    </section>
  ))
}

function Message({ message, ...props }: SharedContentProps & { message: ReceivedMessage }) {
  // A message without parts is treated as one text part. The default applies only to undefined, so
  // an empty list of parts shows the header and nothing below it.
  const { role, author, created_at, text, parts = [{ kind: 'text', text }] } = message
  // Any other role is drawn as the agent. An author's name, if there is one, takes the place of
  // either label.
  const isUser = role === 'user'
  return (
    <li>
      <header>
        <Icon name={isUser ? 'UserRound' : 'Bot'} tone="muted" />
        <b>{author || (isUser ? '提问' : '智能体回答')}</b>
        {created_at && <small>{formatShareTime(created_at)}</small>}
      </header>
      {parts.map((part, index) => (
        <Part key={index} part={part} {...props} />
      ))}
    </li>
  )
}

/**
 * Text and records are handled first, because they carry what they show. The remaining kinds only
 * name an artifact, whose file has to be found in the content.
 */
function Part({ part, place, content, onOpenRecord }: SharedContentProps & { part: ReceivedPart }) {
  if (part.kind === 'text') return <ShareText text={part.text} />
  if (part.kind === 'record') {
    return (
      <Button
        variant="secondary"
        className="vrd-share-nested"
        disabled={!onOpenRecord}
        onClick={() => onOpenRecord?.(part.index)}
      >
        <Icon name="MessageCircle" />
        <span className="vrd-share-tree-name">{part.title}</span>
        <Icon name="ChevronRight" size={14} />
      </Button>
    )
  }
  const file = content.files.find(({ artifact_id }) => artifact_id === part.artifact_id)
  // A part whose artifact is not among the share's files is left out, without a message.
  if (!file) return null
  if (part.kind === 'image') return <ReceivedShareImage place={place} file={file} />
  // Makes a tree of one entry, with the file's name as its path. The view finds the file again
  // through that path and the artifact id, and each such view has its own store, so a download
  // here does not disable the others.
  const entry = { kind: 'file', path: file.file_name, artifact_id: file.artifact_id } as const
  return <SharedFilesView place={place} content={content} entries={[entry]} />
}
