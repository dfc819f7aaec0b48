import { perRevision } from '../../base/index.ts'
import type { CloudSessionTarget, CloudWorkspace } from '../../remote/index.ts'

/** Where the user is among the cloud computers. */
export interface CloudPlace {
  /** The cloud session in the local one's place. Null once a local one was chosen; absent before any choice. */
  cloudTarget?: CloudSessionTarget | null
  /** The computer manager stands in the conversation's place. */
  computerManager: { computerId?: string } | null
}

/** It outlasts the page, for as long as the account stays. */
export const cloudPlaceOf = perRevision((): CloudPlace => ({ computerManager: null }))

/** For another page that has opened a local session, and now leads to it. */
export function leaveCloudPlace(revision: number): void {
  const place = cloudPlaceOf(revision)
  place.cloudTarget = null
  place.computerManager = null
}

/** The session that was last worked in, or else the first project. */
export function findLatestTarget(workspaces: CloudWorkspace[]): CloudSessionTarget | undefined {
  const candidates = workspaces.flatMap(({ computer, projects, sessions }) => {
    const newestFirst = sessions.filter(({ archived }) => !archived).sort((a, b) => b.updated_at - a.updated_at)
    return projects
      .filter(({ archived }) => !archived)
      .map(({ id }) => {
        const newest = newestFirst.find(({ project_id }) => project_id === id)
        return {
          target: { computerId: computer.id, projectId: id, sessionId: newest?.id },
          at: newest?.updated_at ?? 0,
        }
      })
  })
  return candidates.sort((a, b) => b.at - a.at)[0]?.target
}
