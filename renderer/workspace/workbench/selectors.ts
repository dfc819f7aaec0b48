/*
 * Picks single facts out of the workbench state; each bears a view that is still null through
 * optional chaining.
 */
import { isActiveStatus } from '../../../common/conversation/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { SessionRow } from '../../../common/workbench/index.ts'
import type { WorkbenchState } from './workbench-store.ts'

export function selectSessionId({ view }: WorkbenchState): string | null {
  return view?.sessionId ?? null
}

/**
 * Undefined also when the list leaves the open session out, as a list of archived ones can.
 */
export function selectSession({ view }: WorkbenchState): SessionRow | undefined {
  return view?.sessions.find(({ id }) => id === view.sessionId)
}

export function selectProject({ view }: WorkbenchState): ProjectRecord | undefined {
  return view?.projects.find(({ id }) => id === view.projectId)
}

export function selectProjectRoot(state: WorkbenchState): string | undefined {
  // A project without roots gives undefined too.
  return selectProject(state)?.roots[0]?.path
}

export function selectRunning({ view }: WorkbenchState): boolean {
  return isActiveStatus(view?.state?.status)
}
