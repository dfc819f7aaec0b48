import { Icon } from '../../ui/index.ts'
import type { SidebarProjectEntry } from '../projects/project-entries.ts'

export function ProjectIcon({ project, open }: { project: SidebarProjectEntry; open?: boolean }) {
  return <Icon name={project.cloud ? 'Cloud' : open ? 'FolderOpen' : 'Folder'} />
}
