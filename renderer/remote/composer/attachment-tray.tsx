/*
 * Lists the files attached to the draft in the composer, each with its state and a way to remove
 * it. The tray reads the entries from the drafts store, and each tile passes removals and retries
 * to `view.uploads`.
 */
import { KiB } from '../../../lib/pure/sizes.ts'
import { useStore } from '../../base/index.ts'
import { AttachmentCard } from '../../timeline/index.ts'
import { Button, CloseButton } from '../../ui/index.ts'
import type { OfSession } from '../conversation/cloud-item.tsx'
import { isImageType } from '../conversation/read-picture.ts'
import type { CloudAttachmentEntry } from '../drafts/draft-rules.ts'
import { CloudAttachmentPreview } from './attachment-preview.tsx'

export function CloudAttachmentTray({ view, open }: OfSession) {
  // The key is asked for inside the selector, so each reading uses the draft that is in the
  // composer by then.
  const files = useStore(view.drafts, () => view.drafts.of(view.drafts.keyInComposer(open.key)).files)
  if (files.length === 0) return null
  return (
    <fieldset className="vrd-composer-strip vrd-cloud-tray" aria-label="待发送附件">
      {files.map(entry => (
        <Tile key={entry.key} view={view} open={open} entry={entry} />
      ))}
    </fieldset>
  )
}

function Tile({ view, open: { target }, entry }: OfSession & { entry: CloudAttachmentEntry }) {
  const { key, name, size, file, value, error } = entry
  // The local file comes first, so an image can be previewed before its upload has an id. With
  // neither there is no preview, only a card.
  const source = file ?? value?.id
  const remove = () => view.uploads.remove(target, key)
  // Looks up the condition at the moment of the click and does nothing if attachments aren't
  // allowed then.
  const retry = () => view.state.conditions.allows.attachments && view.uploads.retry(target, entry)
  // An error takes the place of the size or progress text. Retrying is offered only with the local
  // file at hand, since there would be nothing to send again without it. Sizes are rounded up, so
  // a file of one byte shows as 1 KB.
  return (
    <div>
      {source && isImageType(file?.type || value?.mime) ? (
        <div className="vrd-composer-image">
          <CloudAttachmentPreview name={name} source={source} revision={view.revision} computerId={target.computerId} />
          <CloseButton variant="secondary" iconSize={12} label={`移除附件 ${name}`} onClick={remove} />
        </div>
      ) : (
        <AttachmentCard attachment={{ id: key, name, size }} onRemove={remove} />
      )}
      {error ? (
        <small role="status">{error}</small>
      ) : (
        <small>{value ? `${Math.ceil(size / KiB)} KB` : '正在上传…'}</small>
      )}
      {error && file && (
        <Button size="sm" aria-label={`重试上传 ${name}`} onClick={retry}>
          重试
        </Button>
      )}
    </div>
  )
}
