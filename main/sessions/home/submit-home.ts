/*
 * Turns one submission into a session, a record and a sent message. Up to `prepare` a failure is
 * thrown and no record exists, so the same key may be tried again. From there on the record goes
 * from `prepared` to `accepted`, `failed` or `uncertain`, and a failed send is reported through
 * it. The account's revision is checked again after waits, because the user may switch accounts
 * during any of them.
 */
import { basename } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { namingLeftOut } from '../../../common/files/index.ts'
import { isProjectArchived } from '../../../common/projects/index.ts'
import type { ProjectRecord } from '../../../common/runtime/index.ts'
import { type AppSettingsRecord, makeAgentPolicy } from '../../../common/settings/index.ts'
import { type HomeSubmission, type HomeSubmissionRecord, newComposerQueue } from '../../../common/workbench/index.ts'
import { userMessageOf } from '../../agent/index.ts'
import { composerAction } from '../queue/composer-action.ts'
import { checkEffort, checkModelId } from '../queue/message-checks.ts'
import { hasUncertainItem } from '../queue/queue-items.ts'
import { attachToDraft } from '../queue/session-records.ts'
import { addDraftSession } from './draft-session.ts'
import type { HomeHost } from './home-host.ts'
import { checkProjectFolder, findProjectAt, isFolder } from './project-folder.ts'
import { checkContent, checkFiles, checkPermission } from './submission-checks.ts'

const unfinishedText = '任务提交未完成，请前往会话核对，不要重复发送。'

/** Starts a task in a new session, once for each key. A send that fails is told in the record, not thrown. */
export async function submitHome(host: HomeHost, request: HomeSubmission): Promise<HomeSubmissionRecord> {
  await host.checkHomeRevision(request.revision)
  checkContent(request)
  // The key is looked up only after its shape was checked. A known key ends here whatever became
  // of its send, so a second request can't send the task again.
  const earlier = host.data.homeSubmissions?.[request.key]
  if (earlier) return reportedSubmission(earlier)

  if (request.effort !== undefined) checkEffort(request.effort)
  const settings = await host.readSettings()
  await host.checkHomeRevision(request.revision)
  const model = await chooseModel(host, request, settings)
  checkFiles(request)
  checkPermission(request, settings.defaultExecutionPermission)
  // This comes last of the checks because it may create a project; a refused model, file or
  // permission leaves none behind.
  const project = await chooseProject(host, request)

  const record = prepare(host, { ...request, model }, project.id, settings)
  // `recordFailure` throws in turn if the revision has changed. The submission then rejects, and
  // the save below isn't reached.
  await send(host, request, record).catch(error => recordFailure(host, request, record, error))
  // A send reads the list anew only if the message went out, but the new session is the open one in any case.
  if (!host.sessions.some(({ id }) => id === record.sessionId)) {
    // The outcome of the send is already known, so a list that can't be read is only reported.
    await host.list().catch(error => host.events.emit('diagnostic', error))
  }
  // Saves the final status. Without it, a restart would find `prepared` and report even an
  // accepted task as uncertain.
  await host.persist()
  host.events.emit('change')
  return reportedSubmission(record)
}

/** A record that stayed `prepared` was cut off somewhere in its send. */
export function reportedSubmission(record: HomeSubmissionRecord): HomeSubmissionRecord {
  // The answer is a copy; the stored record keeps its own status.
  return { ...record, status: record.status === 'prepared' ? 'uncertain' : record.status }
}

async function chooseModel(host: HomeHost, request: HomeSubmission, settings: AppSettingsRecord) {
  // A default of `null` becomes `undefined`, and then no model is looked up.
  const model = request.model ?? settings.defaultModel ?? undefined
  if (model === undefined) return undefined
  const modelSettings = await host.models.read(host.owner, checkModelId(model))
  await host.checkHomeRevision(request.revision)
  if (!modelSettings) throw new DesktopError('MODEL_UNAVAILABLE', '当前模型暂不可用，请重新选择模型。')
  return model
}

async function chooseProject(host: HomeHost, request: HomeSubmission): Promise<ProjectRecord> {
  const { projectId, path } = request
  const project =
    !projectId && path ? await projectOfFolder(host, request, path) : host.projects.find(({ id }) => id === projectId)
  if (!project || isProjectArchived(project)) throw new DesktopError('PROJECT_REQUIRED', '请选择有效的本地项目。')
  // The project's record can outlive its folder, so the first root is looked up on disk.
  if (!(await isFolder(project.roots[0]?.path ?? ''))) throw new DesktopError('INVALID_PATH', '项目目录不可用。')
  await host.checkHomeRevision(request.revision)
  return project
}

async function projectOfFolder(host: HomeHost, { key, revision }: HomeSubmission, folder: string) {
  const path = await checkProjectFolder(host, folder)
  await host.checkHomeRevision(revision)
  // `basename('/')` is empty, so the root folder is named by its path.
  const name = basename(path) || path
  // Built from the submission's key, so another try with that key asks for the same project, not a
  // second one.
  const idempotencyKey = `vrd-home:${key}`
  return findProjectAt(host, path) ?? host.createProject({ name, roots: [{ path }], idempotencyKey })
}

/** Nothing here waits, so no save holds the session without its record. */
function prepare(host: HomeHost, request: HomeSubmission, projectId: string, settings: AppSettingsRecord) {
  const { key, text, permission, effort = settings.defaultAgentEffort, model } = request
  const policy = makeAgentPolicy(settings.maxConcurrentSubagents)
  const queue = newComposerQueue(permission, effort, model)
  const sessionId = addDraftSession(host, { projectId, policy, queue, text })
  const record: HomeSubmissionRecord = { key, sessionId, projectId, status: 'prepared' }
  // The record and the session enter the data in the same turn, and the next save writes both.
  host.data.homeSubmissions = { ...host.data.homeSubmissions, [key]: record }
  host.data.projectId = projectId
  host.data.sessionId = sessionId
  host.archived = false
  host.search = ''
  return record
}

async function send(host: HomeHost, { revision, files }: HomeSubmission, record: HomeSubmissionRecord): Promise<void> {
  const { sessionId } = record
  const checkAccount = () => host.checkHomeRevision(revision)
  // Saved before anything goes out. After a kill, the next start finds the key and doesn't send
  // again.
  await host.persist()
  await checkAccount()
  const connection = await host.getRuntime(sessionId)
  await checkAccount()
  const refusals: { name: string; error: unknown }[] = []
  // The user goes on in the session, so a file that is refused must not cost it those behind.
  for (const file of files) {
    await attachToDraft(host.data, sessionId, connection, file, checkAccount).catch(error => {
      refusals.push({ name: file.name, error })
    })
    // The `catch` above also swallows an account error raised inside `attachToDraft`. Checking
    // again here ends the loop instead of listing the file as refused.
    await checkAccount()
    await host.persist()
  }
  await checkAccount()
  if (refusals.length > 0) {
    // The first refusal gives the reason for all: if `f0` and `f2` are refused, the message has
    // the reason of `f0` and both names.
    const reason = userMessageOf(refusals[0]?.error) ?? unfinishedText
    const names = refusals.map(({ name }) => name)
    // Thrown before `sendNow`, so nothing is sent, and the files that were taken stay in the
    // draft.
    throw new DesktopError('INVALID_ATTACHMENT', namingLeftOut(reason, names))
  }
  await composerAction(host, { sessionId, operation: { type: 'sendNow' } })
  await checkAccount()
  record.status = 'accepted'
}

async function recordFailure(host: HomeHost, request: HomeSubmission, record: HomeSubmissionRecord, error: unknown) {
  await host.checkHomeRevision(request.revision)
  // An item in doubt may have reached the runtime, so it must not be told as a plain failure.
  record.status = hasUncertainItem(host.data.composers[record.sessionId]) ? 'uncertain' : 'failed'
  record.message = userMessageOf(error) ?? unfinishedText
}
