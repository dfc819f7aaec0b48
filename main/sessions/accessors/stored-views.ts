/*
 * Keeps small pieces of interface state with the account: expanded flags, app layouts, file tree
 * views and unsaved edits. Requests are checked for shape or size, the loaded state is changed in
 * memory, and `persist` then saves it. Except for `viewState`, which only writes, a call without a
 * new value reads the stored one.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { EditRecoveryDocuments } from '../../../common/files/index.ts'
import {
  type AppsLayout,
  appsOfLayout,
  type FileTreeView,
  normalizeAppsLayout,
  type ViewStatePatch,
} from '../../../common/workbench/index.ts'
import { fieldsOf, isRecord, isTextBetween, lookUp } from '../../../lib/pure/records.ts'
import type { SessionContext } from '../session-context.ts'

/**
 * Refused as flag names, because they have a special meaning on ordinary objects.
 */
const reservedKeys = ['__proto__', 'constructor', 'prototype']
const maxFileTreeViewLength = 200_000
/**
 * 8,388,608, compared with the length of the JSON string, so it counts UTF-16 units and not bytes.
 */
const maxEditRecoveryLength = 8 * 1024 * 1024

export async function viewState(context: SessionContext, request: unknown): Promise<ViewStatePatch> {
  const { revision, sessionId, patch } = fieldsOf(request)
  if (!Number.isSafeInteger(revision) || typeof sessionId !== 'string' || !isFlagPatch(patch)) {
    throw invalidInput('视图状态无效。')
  }
  const { drafts } = context.data
  // This doesn't load the account. `checkAccount` refuses when the loaded state isn't the
  // signed-in account's, and the fence makes sure that `drafts` still belongs to that state.
  const fence = context.fence('SESSION_CHANGED', '账号已变更。')
  await fence.checkAccount(revision)
  const draft = lookUp(drafts, sessionId)
  if (!draft) throw new DesktopError('INVALID_THREAD', '会话已不可用。')
  // Merged, not replaced: `{a: true}` with the patch `{a: false, b: true}` becomes `{a: false, b:
  // true}`, and flags that the patch doesn't name stay.
  draft.expanded = { ...draft.expanded, ...patch }
  await fence.after(context.persist())
  return { sessionId, patch }
}

function isFlagPatch(patch: unknown): patch is Record<string, boolean> {
  if (!isRecord(patch)) return false
  const entries = Object.entries(patch)
  const isKey = (key: string) => isTextBetween(key, 1, 1024) && !reservedKeys.includes(key)
  return entries.length <= 1024 && entries.every(([key, value]) => isKey(key) && typeof value === 'boolean')
}

export async function appsLayout(context: SessionContext, request: unknown): Promise<AppsLayout> {
  const { revision, projectId, layout } = fieldsOf(request)
  // Null stands for no project and is allowed; a missing `projectId` is refused.
  if (!Number.isSafeInteger(revision) || (projectId !== null && !isTextBetween(projectId, 1, 256))) {
    throw invalidInput('应用布局上下文无效。')
  }
  const { accountRevision } = context.dependencies
  const changedText = '账户已变更，请重新打开应用。'
  if (revision !== accountRevision()) throw new DesktopError('SESSION_CHANGED', changedText)
  // Watches the revision alone. `ready` may load the account and replace `data`, which a fence
  // from the context would take for a change of account.
  await new Fence(() => [accountRevision()], 'SESSION_CHANGED', changedText).after(context.ready())
  if (projectId && !context.findActiveProject(projectId))
    throw new DesktopError('INVALID_PROJECT', '当前项目已不可用。')

  const { data } = context
  const key = projectId ? `project:${projectId}` : 'no-project'
  // Only undefined means reading. Null goes on to the format check as a new layout.
  if (layout === undefined) return normalizeAppsLayout(data.appsLayouts?.[key])
  if (!appsOfLayout(layout)) throw invalidInput('应用布局格式无效。')
  const normalized = normalizeAppsLayout(layout)
  // Builds a new object, so the layouts of other projects are kept. If the stored value isn't a
  // record, spreading false adds nothing.
  data.appsLayouts = { ...(isRecord(data.appsLayouts) && data.appsLayouts), [key]: normalized }
  await context.fence('SESSION_CHANGED', changedText).after(context.persist())
  return normalized
}

export async function fileTreeView(context: SessionContext, request: unknown): Promise<FileTreeView> {
  const { projectId, view } = fieldsOf(request)
  await context.ready()
  const { id } = context.readProject(projectId)
  const { fileViews } = context.data
  if (view) {
    if (JSON.stringify(view).length > maxFileTreeViewLength) throw new DesktopError('VIEW_LIMIT', '文件树视图过大。')
    fileViews[id] = view as FileTreeView
    await context.fence().after(context.persist())
  }
  // For a project without a stored view: the root is expanded and nothing is selected.
  return fileViews[id] ?? { expanded: { '': true }, selected: '', scrollTop: 0, hidden: false }
}

export async function editRecovery(
  context: SessionContext,
  projectId: unknown,
  documents: unknown,
): Promise<EditRecoveryDocuments> {
  await context.ready()
  const { id } = context.readProject(projectId)
  const { recovery } = context.data
  // Anything but a record leaves the stored documents alone and just reads them. A record replaces
  // all that were kept for the project.
  if (isRecord(documents)) {
    if (JSON.stringify(documents).length > maxEditRecoveryLength) {
      throw new DesktopError('DRAFT_LIMIT', '编辑恢复内容超过限制，请保存文件。')
    }
    recovery[id] = documents as EditRecoveryDocuments
    await context.fence().after(context.persist())
  }
  return recovery[id] ?? {}
}
