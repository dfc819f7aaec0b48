import { Icon, type IconName } from '../../ui/index.ts'
import { type FileType, fileTypeOf } from './file-type.ts'

interface FileIconProps {
  /** `directory`, `link`, or anything else for a file. */
  kind: string
  name?: string
  expanded?: boolean
}

const icons: Record<FileType, IconName> = {
  folder: 'Folder',
  link: 'ArrowUpRight',
  table: 'FileSpreadsheet',
  image: 'FileImage',
  archive: 'FileArchive',
  code: 'Code',
  pdf: 'FileText',
  text: 'FileText',
  file: 'File',
}

export function FileTypeIcon({ kind, name = '', expanded }: FileIconProps) {
  const type = fileTypeOf(kind, name)
  const icon = type === 'folder' && expanded ? 'FolderOpen' : icons[type]
  return <Icon name={icon} className="vrd-file-icon" data-kind={type} />
}

/** The first two cells of a tree's `vrd-row`. A file keeps the chevron's room, so that names line up. */
export function FileTreeIcon(props: FileIconProps) {
  return (
    <>
      <span className="vrd-row-twist" aria-hidden="true">
        {props.kind === 'directory' && <Icon name={props.expanded ? 'ChevronDown' : 'ChevronRight'} size={14} />}
      </span>
      <span className="vrd-row-mark" aria-hidden="true">
        <FileTypeIcon {...props} />
      </span>
    </>
  )
}
