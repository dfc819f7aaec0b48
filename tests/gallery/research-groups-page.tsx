/*
 * Mounts the real research groups page in a bordered frame with sample identity data, and prints
 * the last workspace it asked for below.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import { CollaborationResearchGroupsPage } from '../../renderer/collaboration/groups/standalone/collaboration-research-groups-page.tsx'
import { watchDesktopPresence } from '../../renderer/collaboration/index.ts'
import { sampleBootstrap } from './research-groups-service.ts'

/**
 * Created once per module, so the query cache survives a remount of the page.
 */
const queries = new QueryClient()

export function ResearchGroupsPage() {
  const [workspace, setWorkspace] = useState('groups')
  // The empty list starts the watch once per mount; whatever the function returns serves as the
  // effect's cleanup.
  useEffect(watchDesktopPresence, [])
  return (
    <QueryClientProvider client={queries}>
      <div style={{ display: 'flex', height: 560, border: '1px solid var(--vrd-color-border)' }}>
        <CollaborationResearchGroupsPage
          bootstrap={sampleBootstrap}
          accountRevision={1}
          onSelectWorkspace={setWorkspace}
        />
      </div>
      <small>onSelectWorkspace: {workspace}</small>
    </QueryClientProvider>
  )
}
