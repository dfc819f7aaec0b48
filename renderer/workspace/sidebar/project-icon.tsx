/*
 * Draws a project's mark: a cloud when it has cloud data, otherwise a folder that follows `open`.
 */
import { FileTypeIcon } from '../../base/index.ts'
import { Icon } from '../../ui/index.ts'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'

export function ProjectIcon({ project, open }: { project: SidebarProjectEntry; open?: boolean }) {
  return project.cloud ? <Icon name="Cloud" /> : <FileTypeIcon kind="directory" expanded={open} />
}
