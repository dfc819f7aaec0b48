/*
 * Renders a composed message part by part and tells whether it can go without a bubble. The parts
 * are grouped first, so that neighbouring pictures become one grid, and each group is then drawn
 * as a paragraph, a sticker or a set of files. Opening a file builds its entry from the message
 * and the part and hands it to the caller.
 */
import type { CollaborationMessage, CompositionPart, FilePart } from '../../../common/collaboration/index.ts'
import { type CollaborationFileEntry, compositionFileEntry } from '../history/file-entries.ts'
import { StickerImage } from '../stickers/sticker-image.tsx'
import { FileCard } from './file-card.tsx'
import { ProtectedImage } from './protected-image.tsx'
import './content.css'

interface ComposedMessageBodyProps {
  message: CollaborationMessage
  onOpen: (entry: CollaborationFileEntry) => void
  onError?: (text: string) => void
}

/** Texts, stickers, pictures and files in the order in which they were written. */
export function ComposedMessageBody(props: ComposedMessageBodyProps) {
  const { composition, body } = props.message
  const parts = composition?.parts ?? []
  // Reading a message drops the parts that only a newer application knows, which can be all of them.
  if (parts.length === 0) return <p className="collaboration-text">{body?.trim() || '该类消息暂时不支持显示。'}</p>
  return (
    <div className="collaboration-composed">
      {groupParts(parts).map(([first, ...rest]) => {
        // The position of the group's first part in the whole message. Groups don't overlap, so it
        // is unique: image, image, text gives the keys 0 and 2.
        const key = parts.indexOf(first)
        if (first.kind === 'text') return <p key={key}>{first.text}</p>
        if (first.kind === 'sticker') return <StickerImage key={key} part={first} />
        return <Files key={key} parts={[first, ...rest]} {...props} />
      })}
    </div>
  )
}

function Files({ parts, message, onOpen, onError }: ComposedMessageBodyProps & { parts: FilePart[] }) {
  // A lone picture keeps its natural size. `undefined` then leaves `data-grid` out, where React
  // would write `false` as a value and the attribute would still be there.
  const isGrid = parts.length > 1
  return (
    <div className="collaboration-composed-files" data-grid={isGrid || undefined}>
      {parts.map(part => {
        const name = part.file_name ?? ''
        const open = () => onOpen(compositionFileEntry(message, part))
        if (part.kind === 'file') return <FileCard key={part.part_index} name={name} onOpen={open} />
        return (
          <ProtectedImage
            key={part.part_index}
            useMessageMenu
            previewPath={part.preview_path ?? ''}
            createdAt={message.created_at}
            alt={name}
            thumbnailLayout={isGrid ? 'grid' : 'natural'}
            onActivate={open}
            onError={onError}
          />
        )
      })}
    </div>
  )
}

/** Pictures that follow each other share a group; every other part stands alone. */
function groupParts(parts: CompositionPart[]): [CompositionPart, ...FilePart[]][] {
  // Text, image, image, file, image becomes [text], [image, image], [file], [image]: the file ends
  // the first run of pictures, so the last one opens a new group.
  const groups: [CompositionPart, ...FilePart[]][] = []
  for (const part of parts) {
    const last = groups.at(-1)
    if (part.kind === 'image' && last?.[0].kind === 'image') last.push(part)
    else groups.push([part])
  }
  return groups
}

/** Such a message stands without a bubble. */
export function composedBubbleKind({ composition, reply_to_message_id }: CollaborationMessage) {
  // Mixed kinds give a set of two or more and a missing composition an empty one, so both return
  // undefined. Two pictures are `image-only`, but not as a reply.
  const kinds = new Set(composition?.parts.map(part => part.kind))
  if (kinds.size !== 1) return undefined
  if (kinds.has('sticker')) return 'sticker-only'
  return kinds.has('image') && !reply_to_message_id ? 'image-only' : undefined
}
