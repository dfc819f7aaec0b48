/*
 * Draws a file as a button with its icon, name and optional detail, and formats file sizes for
 * display.
 */
import { formatBytes } from '../../../lib/pure/sizes.ts'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { FileTypeIcon } from '../../base/index.ts'
import './content.css'

interface FileCardProps {
  name: string
  /** Such as its size. */
  detail?: string
  label?: string
  onOpen: () => void
}

export function FileCard({ name, detail, label, onOpen }: FileCardProps) {
  // The text and the tooltip both use this form, while the icon gets the name as it came.
  const shown = withoutDirectionMarks(name)
  return (
    <button type="button" className="collaboration-file-card" title={shown} aria-label={label} onClick={() => onOpen()}>
      <FileTypeIcon kind="file" name={name} />
      <span>
        <span>{shown}</span>
        {detail && <small>{detail}</small>}
      </span>
    </button>
  )
}

/**
 * A missing size is formatted as 0 bytes, and MB is the largest unit on offer.
 */
export function formatFileSize(bytes: number | null | undefined): string {
  return formatBytes(bytes ?? 0, ['B', 'KB', 'MB'])
}
