/*
 * Draws the icon for a node and marks it with a colour group looked up by the icon's name.
 */
import type { DriveNode } from '../../../common/drive/index.ts'
import { Icon } from '../../ui/index.ts'
import { driveNodeIcon } from './node-labels.ts'

const colourKinds = {
  Folder: 'folder',
  FileType2: 'pdf',
  FileImage: 'image',
  FileSpreadsheet: 'table',
  FileArchive: 'archive',
  FileText: 'text',
}

export function NodeIcon({ node, expanded }: { node: Pick<DriveNode, 'kind' | 'name'>; expanded?: boolean }) {
  const icon = driveNodeIcon(node)
  // The group comes from the node's own icon, so an expanded folder keeps its colour.
  return <Icon name={expanded ? 'FolderOpen' : icon} className="vrd-file-icon" data-kind={colourKinds[icon]} />
}
