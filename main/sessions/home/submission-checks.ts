/*
 * Refuses a submission from the window by throwing, before it changes any data. The checks take
 * the request as unproven input, so shapes are tested before the values are used.
 */
import { maxMessageLength } from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { attachmentLimits } from '../../../common/files/index.ts'
import { type ExecutionPermission, isExecutionPermission } from '../../../common/settings/index.ts'
import type { HomeSubmission } from '../../../common/workbench/index.ts'
import { fieldsOf, isTextBetween, matches } from '../../../lib/pure/records.ts'
import { fitsOneMessage } from '../queue/message-checks.ts'

export function checkContent({ key, text, files, permission }: HomeSubmission): void {
  const isWellFormed =
    matches(key, /^[0-9a-f-]{36}$/i) && isTextBetween(text, 0, maxMessageLength) && Array.isArray(files)
  // The shape comes first, so `trim` and `length` run only on a string and an array. Blank text
  // passes if there is a file.
  if (!isWellFormed || !(text.trim() || files.length > 0) || !isExecutionPermission(permission)) {
    throw invalidInput('请输入有效任务内容。')
  }
}

export function checkFiles({ files }: HomeSubmission): void {
  // The sizes are read only after each entry proved to be a file; a `null` in the list is refused,
  // not dereferenced.
  if (!files.every(isFile) || !fitsOneMessage(files.map(({ bytes }) => bytes.byteLength))) {
    throw new DesktopError('ATTACHMENT_LIMIT', '最多 8 个附件，单个 20 MiB，总计 40 MiB。')
  }
}

function isFile(file: unknown): boolean {
  const { name, bytes } = fieldsOf(file)
  return typeof name === 'string' && bytes instanceof Uint8Array && bytes.byteLength <= attachmentLimits.fileBytes
}

/** The user confirmed their default when they chose it. */
export function checkPermission(request: HomeSubmission, defaultPermission: ExecutionPermission): void {
  const { permission, permissionConfirmed } = request
  // Nothing but a literal `true` counts as confirmation.
  if (permission === 'workspace' || permission === defaultPermission || permissionConfirmed === true) return
  throw new DesktopError('CONFIRM_REQUIRED', '请先确认本机执行权限。')
}
