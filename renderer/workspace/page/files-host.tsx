import { useStore } from '../../base/index.ts'
import { selectProject } from '../workbench/selectors.ts'
import type { WorkspaceStore } from './workspace-store.ts'

/** The place of the project's file workbench, which opens what `fileRequest` of the page names. */
export function FilesHost({ page }: { page: WorkspaceStore }) {
  const project = useStore(page.workbench, selectProject)
  const selected = useStore(page, ({ tab }) => tab === 'files')
  if (!project) return null
  return <section key={project.id} className="vrd-pane vrd-files-host" aria-label="项目文件" hidden={!selected} />
}
