import { useState } from 'react'
import { useStore } from '../../base/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import type { FirstPages } from './project-files-store.ts'
import { ProjectManagerList } from './project-manager-list.tsx'
import { ProjectOverview } from './project-overview.tsx'
import './manager.css'

/** Stands in the conversation's place while it is open: with one project, or with the list of all. */
export function ProjectManager({ page }: { page: WorkspaceStore }) {
  const manager = useStore(page, state => state.manager)
  const project = useStore(page.projects, ({ entries }) => entries.find(({ key }) => key === manager?.projectKey))
  const [fileCache] = useState<FirstPages>(() => new Map())
  if (!manager) return null
  if (!project) return <ProjectManagerList page={page} />
  return <ProjectOverview key={project.key} page={page} project={project} fileCache={fileCache} />
}
