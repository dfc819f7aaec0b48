import { attachmentLimits } from '../../../common/files/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import type { AgentEffort, ExecutionPermission } from '../../../common/settings/index.ts'
import type { HomeSubmission, HomeSubmissionRecord, WorkbenchResults } from '../../../common/workbench/index.ts'

export interface HomeState {
  /** The page is the one that is shown. */
  active: boolean
  signedIn: boolean
  loaded: boolean
  /** A send, a check, an opening or the folder dialog is under way. */
  busy: boolean
  error: string

  text: string
  attachments: File[]
  /** Each rise moves the focus to the end of the text. */
  focusRequests: number

  projects: ProjectRecord[]
  projectId: string | null
  /** A folder that becomes a project with the task. */
  newProjectPath: string | null
  isProjectChosen: boolean
  /** The draft's project has gone, and no other may silently take its place. */
  isProjectLost: boolean

  permission: ExecutionPermission
  permissionConfirmed: boolean
  defaults: { permission?: ExecutionPermission; model?: string; effort?: AgentEffort }
  /** The user's own choices, which no default replaces. */
  chosen: { model?: string; effort?: AgentEffort }

  /** Sent unchanged, under one key, until its outcome is known. */
  submission: HomeSubmission | null
  /** The desktop's record of it, when that was no success. */
  receipt: HomeSubmissionRecord | null
}

export const projectLostText = '草稿对应的项目已不可用，请重新选择项目。草稿和附件已保留。'

export const emptyDraft = {
  text: '',
  attachments: [],
  error: '',
  isProjectChosen: false,
  isProjectLost: false,
  submission: null,
  receipt: null,
} satisfies Partial<HomeState>

export const initialHomeState: HomeState = {
  ...emptyDraft,
  active: false,
  signedIn: false,
  loaded: false,
  busy: false,
  focusRequests: 0,
  projects: [],
  projectId: null,
  newProjectPath: null,
  permission: 'workspace',
  permissionConfirmed: false,
  defaults: {},
  chosen: {},
}

export const isLocked = ({ busy, submission }: HomeState): boolean => busy || submission !== null

export const hasMessage = ({ text, attachments }: HomeState): boolean => text.trim() !== '' || attachments.length > 0

export const modelChoiceOf = ({ chosen, defaults }: HomeState) => ({
  model: chosen.model ?? defaults.model,
  effort: chosen.effort ?? defaults.effort,
})

export function afterSnapshot(state: HomeState, snapshot: WorkbenchResults['homeSnapshot']): Partial<HomeState> {
  const { projects, composer } = snapshot
  const draftProject = hasMessage(state) || state.isProjectChosen ? state.projectId : null
  const isLostNow = draftProject !== null && !projects.some(({ id }) => id === draftProject)
  const isProjectLost = state.isProjectLost || isLostNow
  const projectId = state.newProjectPath || isProjectLost ? null : (draftProject ?? snapshot.projectId)
  const changes = { loaded: true, projects, projectId, isProjectLost, ...(isLostNow && { error: projectLostText }) }
  if (isLocked(state)) return changes
  const { permission, model, effort } = composer
  const isNewDefault = permission !== state.defaults.permission
  return {
    ...changes,
    defaults: { permission, model, effort },
    ...(isNewDefault && { permission, permissionConfirmed: false }),
  }
}

export function fitsAttachmentLimits(files: Pick<File, 'size'>[]): boolean {
  const { count, fileBytes, totalBytes } = attachmentLimits
  const total = files.reduce((sum, { size }) => sum + size, 0)
  return files.length <= count && total <= totalBytes && files.every(({ size }) => size <= fileBytes)
}
