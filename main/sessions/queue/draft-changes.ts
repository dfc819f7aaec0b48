/*
 * Applies changes to a session's unsent draft: its text, its `expanded` flags, its attachments and
 * its references to project files. The functions get the draft from `draftOf`, alter that record
 * in place and throw when they refuse. Saving text is synchronous, while the others wait for the
 * connection or the disk. None of them persists the result.
 */
import { realpath, stat } from 'node:fs/promises'
import { join, posix, win32 } from 'node:path'
import { maxMessageLength } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { appendLocalFileReference, type WorkbenchRequestOf } from '../../../common/workbench/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { fieldsOf, isTextBetween } from '../../../lib/pure/records.ts'
import { checkAttachmentSizes } from './message-checks.ts'
import type { QueueHost } from './queue-host.ts'
import { SessionFence } from './session-fence.ts'
import { attachToDraft, draftOf, isOpenForInput, selectedProject } from './session-records.ts'
import { reviewMissingAttachments } from './unsent-attachments.ts'

export function saveDraft(host: QueueHost, request: WorkbenchRequestOf<'draft'>): void {
  const { sessionId, text, expectedText, expanded } = request
  // A session without a connection still counts while it is the selected one. Any other passes if
  // it already has a draft; `hasOwn` keeps inherited names such as `__proto__` from passing.
  const isOpen = host.runtimes.has(sessionId) || host.data.sessionId === sessionId
  if (!isOpen && !Object.hasOwn(host.data.drafts, sessionId)) {
    throw new DesktopError('INVALID_THREAD', '会话草稿已失效。')
  }
  const draft = draftOf(host.data, sessionId)
  if (text !== undefined) {
    // An `expectedText` of '' is compared too and means that the draft must still be empty. Both
    // checks come before the assignment, so a refused request leaves the text and `expanded`
    // alone.
    if (expectedText !== undefined && expectedText !== draft.text) {
      throw new DesktopError('DRAFT_CHANGED', '另一输入框已更新草稿，请核对后再发送。')
    }
    if (!isTextBetween(text, 0, maxMessageLength)) throw invalidInput('输入过长。')
    draft.text = text
  }
  // Merged by key: {plan: true} followed by {tools: false} keeps both.
  if (expanded) draft.expanded = { ...draft.expanded, ...expanded }
}

export async function addAttachment(host: QueueHost, request: WorkbenchRequestOf<'attachment'>): Promise<void> {
  const { sessionId, input } = request
  const fence = new SessionFence(host)
  const connection = await fence.after(host.getRuntime(sessionId))
  const { bytes } = fieldsOf(input)
  // Whatever is no file is refused by the staging, in its own words.
  const newSize = bytes instanceof Uint8Array ? bytes.byteLength : 0
  // Input that is no file counts as 0 bytes but still takes up one place in the count. Going over
  // the limit is refused here, before anything is staged.
  checkAttachmentSizes([...draftOf(host.data, sessionId).attachments.map(({ size }) => size), newSize])
  await attachToDraft(host.data, sessionId, connection, input, () => fence.check())
}

/** The staged file stays until nothing refers to it any more. */
export async function removeAttachment(host: QueueHost, request: WorkbenchRequestOf<'attachmentRemove'>) {
  const fence = new SessionFence(host)
  const connection = await fence.after(host.getRuntime(request.sessionId))
  const draft = draftOf(host.data, request.sessionId)
  // An id that is not in the draft changes nothing here, and the review below still runs.
  draft.attachments = draft.attachments.filter(({ id }) => id !== request.id)
  await fence.after(reviewMissingAttachments(host.data, request.sessionId, connection))
}

export async function referToFile(host: QueueHost, request: WorkbenchRequestOf<'agentReference'>): Promise<void> {
  const { sessionId, path, expectedText } = request
  const project = selectedProject(host)
  if (!project || !isOpenForInput(host, sessionId)) {
    throw new DesktopError('INVALID_THREAD', '请选择未归档的会话后再引用文件。')
  }
  if (!isRelativePath(path)) throw new DesktopError('INVALID_PATH', '文件引用路径无效。')
  const draft = draftOf(host.data, sessionId)
  if (expectedText !== undefined && expectedText !== draft.text) {
    throw new DesktopError('DRAFT_CHANGED', '另一输入框已更新草稿，请核对后再引用。')
  }
  const text = appendLocalFileReference(draft.text, path)
  if (text.length > maxMessageLength) throw invalidInput('加入文件引用后输入过长，请缩短草稿后重试。')
  await checkTarget(project.roots[0]?.path ?? '', path)
  draft.text = text
}

function isRelativePath(path: unknown): boolean {
  // Both styles are tested on every platform, so `/a` and `C:\a` are refused alike.
  if (!isTextBetween(path, 1, 4096) || posix.isAbsolute(path) || win32.isAbsolute(path)) return false
  // Splitting at both slashes refuses `a\..\b` but lets `a..b` through, as none of its segments
  // equals `..`.
  return !path.includes('\0') && !path.split(/[/\\]/).includes('..')
}

async function checkTarget(root: string, path: string): Promise<void> {
  try {
    const target = await realpath(join(root, path))
    // Both sides are resolved: a link that leads out of the project is caught, and a root that is
    // itself a link still matches its own files.
    if (!isInside(await realpath(root), target)) throw new DesktopError('INVALID_PATH', '文件位于项目目录之外。')
    const entry = await stat(target)
    if (!entry.isFile() && !entry.isDirectory()) throw new DesktopError('INVALID_PATH', '请选择项目内的文件或目录。')
  } catch (cause) {
    // Refusals from the block above keep their code; what the file system throws, such as ENOENT,
    // becomes REFERENCE_UNAVAILABLE with the original as its cause.
    if (cause instanceof DesktopError) throw cause
    throw new DesktopError('REFERENCE_UNAVAILABLE', '文件或项目目录不可用，请刷新文件列表后重试。', undefined, {
      cause,
    })
  }
}
