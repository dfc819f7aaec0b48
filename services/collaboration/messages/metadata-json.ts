/*
 * Gathers for one reader what the pins, the comments and the quoted message say about a message at
 * this moment. The reader matters twice: the pin state includes whether this member may take it
 * off, and the quote is looked up within this member's conversation.
 */
import type { Member } from '../conversations/conversations.ts'
import { fileJson } from '../files/file-paths.ts'
import type { MessengerRouteDependencies } from '../route-dependencies.ts'
import { filesIn } from './content.ts'
import type { Message } from './messages.ts'

const summaryCharacters = 200

/** What changes about a message after it was sent: its pin, its discussion, and the message that it quotes. */
export function metadataJson(dependencies: MessengerRouteDependencies, reader: Member, message: Message) {
  const { accounts, comments, messagePins } = dependencies
  const { count, latest } = comments.overview(message)
  // Without a quoted message, reply is null. Without comments, discussion_latest is undefined, and
  // JSON leaves the key out.
  return {
    message_id: message.id,
    reply: message.replyTo && quoteJson(dependencies, reader, message.replyTo),
    pin: messagePins.stateOf(reader, message),
    discussion_count: count,
    discussion_latest: latest && { author: accounts.read(latest.authorId).nickname, body: shortened(latest.text) },
  }
}

function quoteJson({ accounts, messages, previews }: MessengerRouteDependencies, reader: Member, id: string) {
  const quoted = messages.read(reader, id)
  if (quoted.recalledAt !== null) return { message_id: id, available: false }
  // Goes by the category of the file, so a picture that was sent as a 'file' is shown too. Only
  // the first one is used.
  const picture = filesIn(quoted.parts).find(({ attachment }) => attachment.category === 'image')
  const file = picture && fileJson(previews, quoted, picture)
  // The stored text of a lone file is its bare name, so the label is added here; the line of a
  // composed message already contains it.
  return {
    message_id: id,
    available: true,
    author: accounts.read(quoted.senderId).nickname,
    summary: shortened(quoted.form === 'file' ? `[文件] ${quoted.text}` : quoted.text),
    sequence_no: quoted.sequence,
    has_images: file !== undefined,
    image: file && {
      file_name: file.file_name,
      media_type: file.media_type,
      content_path: file.content_path,
      preview_path: file.preview_path,
    },
  }
}

function shortened(text: string): string {
  // Spreading splits by code points, so an emoji made of two UTF-16 units counts as one and is
  // never cut in half.
  return [...text].slice(0, summaryCharacters).join('')
}
