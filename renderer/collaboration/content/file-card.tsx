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
  return (
    <button type="button" className="collaboration-file-card" title={name} aria-label={label} onClick={() => onOpen()}>
      <FileTypeIcon kind="file" name={name} />
      <span>
        <span>{name}</span>
        {detail && <small>{detail}</small>}
      </span>
    </button>
  )
}

export function formatFileSize(bytes: number | null | undefined): string {
  const size = bytes ?? 0
  if (size < 1024) return `${size} B`
  return size < 1024 ** 2 ? `${(size / 1024).toFixed(1)} KB` : `${(size / 1024 ** 2).toFixed(1)} MB`
}
