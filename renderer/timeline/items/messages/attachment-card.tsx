/*
 * Draws one attachment as a card with an icon, its name and a line about its kind and size. The
 * callbacks decide its form: with `onOpen` the body is a button, without it a plain block, and the
 * remove button exists only with `onRemove`.
 */
import { formatBytes } from '../../../../lib/pure/sizes.ts'
import { withoutDirectionMarks } from '../../../../lib/pure/text/without-direction-marks.ts'
import { CloseButton, classNames, Icon, type IconName } from '../../../ui/index.ts'
import './attachment-card.css'

interface AttachmentCardProps {
  attachment: { id: string; name: string; size?: number; unavailable?: boolean }
  onOpen?: () => void
  onRemove?: () => void
  /** Only removing is disabled. */
  disabled?: boolean
}

/**
 * An extension that isn't listed gets the plain text icon.
 */
const iconsByExtensions: [IconName, string[]][] = [
  ['FileSpreadsheet', ['xls', 'xlsx', 'ods', 'csv']],
  ['FileChartColumn', ['ppt', 'pptx', 'odp']],
  ['FileType2', ['pdf']],
  ['FileArchive', ['zip', 'rar', '7z', 'gz', 'tar']],
]

export function AttachmentCard({ attachment, onOpen, onRemove, disabled }: AttachmentCardProps) {
  const { id, name, size, unavailable } = attachment
  // Only what follows the last dot counts: `a.tar.gz` gives `gz`, and so the archive icon. A name
  // without a dot, or with one at its end, gives the empty text, and the kind falls back to a
  // general word.
  const extension = /\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  const icon = iconsByExtensions.find(([, extensions]) => extensions.includes(extension))?.[0] ?? 'FileText'
  const kind = extension.toUpperCase() || '文件'
  // Compares with `undefined` so that an empty file still shows its size of 0.
  const meta = size === undefined ? kind : `${kind} · ${formatBytes(size, ['B', 'KB', 'MB'])}`
  // An unavailable attachment loses its kind and size here, but stays clickable if `onOpen` is
  // given.
  const content = (
    <>
      <Icon name={icon} size={20} className="vrd-attachment-icon" />
      <span className="vrd-attachment-info">
        <span className="vrd-attachment-name">{withoutDirectionMarks(name)}</span>
        <span className="vrd-attachment-meta">{unavailable ? '附件不可用' : meta}</span>
      </span>
    </>
  )
  return (
    <div className={classNames('vrd-attachment-card', onRemove && 'vrd-attachment-removable')} data-attachment-id={id}>
      {onOpen ? (
        <button
          type="button"
          className="vrd-attachment-open"
          title={name}
          aria-label={`预览附件 ${name}`}
          onClick={() => onOpen()}
        >
          {content}
        </button>
      ) : (
        <div className="vrd-attachment-open" title={name}>
          {content}
        </div>
      )}
      {onRemove && (
        <CloseButton
          className="vrd-attachment-remove"
          label={`移除附件 ${name}`}
          iconSize={14}
          disabled={disabled}
          onClick={() => onRemove()}
        />
      )}
    </div>
  )
}
