/*
 * Draws an attachment's token inside the text: a drag handle, then whatever applies of name and
 * size, preview and error. The node carries only a client id, and the attachment behind it is
 * looked up through the node's options, so files and previews stay out of the document.
 */
import { type NodeViewProps, NodeViewWrapper } from '@tiptap/react'
import { GripVertical } from 'lucide-react'
import { KiB } from '../../../../lib/pure/sizes.ts'
import { withoutDirectionMarks } from '../../../../lib/pure/text/without-direction-marks.ts'
import { useMessages } from '../../../i18n/index.ts'
import { Icon } from '../../../ui/index.ts'
import type { DraftAttachment } from '../attachments/draft-attachment.ts'

export interface DraftAttachmentOptions {
  /**
   * Serves ordinary files as well as images, since both kinds of node share this view.
   */
  getImage: (clientId: string) => DraftAttachment | undefined
}

export function DraftAttachmentView({ node, selected, extension }: NodeViewProps) {
  const { translate } = useMessages('collaboration')
  const { getImage }: DraftAttachmentOptions = extension.options
  // May find nothing, for instance when the id is the empty default. Then the handle is all that
  // is drawn, which is why each part below checks for the attachment.
  const attachment = getImage(node.attrs.clientId)
  return (
    <NodeViewWrapper
      as="span"
      className="collaboration-draft-attachment"
      data-client-id={node.attrs.clientId}
      data-selected={selected ? '' : undefined}
    >
      <span data-drag-handle="">
        <Icon name={GripVertical} size={14} />
      </span>
      {attachment?.kind === 'file' && (
        <>
          <Icon name="File" />
          <span title={attachment.file.name}>{withoutDirectionMarks(attachment.file.name)}</span>
          <small>{(attachment.file.size / KiB).toFixed(1)} KiB</small>
        </>
      )}
      {attachment?.previewUrl && <img src={attachment.previewUrl} alt={attachment.file.name} draggable={false} />}
      {attachment?.status === 'failed' && <em>{attachment.error || translate('composer.sendFailed')}</em>}
    </NodeViewWrapper>
  )
}
