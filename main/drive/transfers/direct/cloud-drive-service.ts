/*
 * Runs the uploads, downloads and local saves that a caller waits for. Each public method checks
 * its arguments, then passes a callback to `alone`, which holds the shared busy flag and requires
 * an account session, and on to `reported`, which makes the DriveSession and the telemetry. The
 * callback hands the work to `download`, `uploadFile` or `FolderSave` and calls `begin` once the
 * local path is settled. A failure after `begin` is reported as well as thrown; an earlier one is
 * only thrown.
 */
import { lstat, stat } from 'node:fs/promises'
import * as v from 'valibot'
import { type CloudDriveAnswers, type FolderSaveResult, isDriveId } from '../../../../common/drive/index.ts'
import { DesktopError, invalidInput } from '../../../../common/errors/index.ts'
import type { TelemetryEvent } from '../../../../common/updates/index.ts'
import type { Clock } from '../../../../lib/pure/clock.ts'
import { Emitter } from '../../../../lib/pure/emitter.ts'
import type { CloudFileCache } from '../../cache/cloud-file-cache.ts'
import { type Answer, DriveSession, type DriveSessionDependencies, type SessionTexts } from '../drive-session.ts'
import type { OlderJournals } from '../older-journals.ts'
import { download } from './download.ts'
import { FolderSave } from './folder-save.ts'
import { notAFile, uploadFile } from './upload-file.ts'

interface CloudDriveServiceDependencies extends DriveSessionDependencies {
  cache: CloudFileCache
  journals: OlderJournals
  clock: Clock
  /**
   * Both choosers resolve to undefined when the user picks nothing, which ends the transfer as
   * cancelled rather than failed.
   */
  chooseUpload(): Promise<string | undefined>
  chooseDownload(proposedName: string): Promise<string | undefined>
  resolveLocal(projectId: string, relativePath: string): Promise<string>
}

interface Transfer {
  session: DriveSession
  /** The user has chosen, or the path is known: from here on a failure is the transfer's. */
  begin(): void
  report(event: TelemetryEvent): void
  onUploaded(): void
}

const refusals = new Map([
  ['CLOUD_NAME_EXISTS', '目标目录存在同名项目，请选择其他位置。'],
  ['CLOUD_PERMISSION_DENIED', '当前没有保存到此目录的权限。'],
  ['CLOUD_NODE_NOT_FOUND', '云盘项目已不可访问。'],
])

const texts: SessionTexts = {
  accountChanged: '账户已变更，文件传输已停止。',
  invalidAddress: '云盘存储地址无效。',
  // A code outside the map falls back to the general text, so an unfamiliar refusal still gives
  // the user a message.
  refusal: code => refusals.get(code) ?? '云盘操作未完成，请刷新状态后重试。',
}

const driveId = v.custom<string>(isDriveId)
const text = (pattern: RegExp) => v.pipe(v.string(), v.regex(pattern))

/**
 * A destination name needs at least one character that isn't white space, and no slash, backslash,
 * NUL or line break: " a " passes, two spaces don't. Keys outside the schema are ignored here, so
 * the version fields are left to `checkedSuccession`.
 */
const saveSchema = v.object({
  projectId: text(/^[\w-]{1,256}$/),
  sourcePath: text(/^[^\0]{0,4096}$/),
  parentId: v.nullable(driveId),
  destinationName: v.optional(text(/^(?=.*\S)[^\\/\0\r\n]{1,255}$/)),
})

const successionSchema = v.object({ versionNodeId: v.optional(driveId), expectedVersionId: v.optional(driveId) })

const invalidAction = () => invalidInput('无效云盘操作。')

/** Carries out one transfer at a time while its caller waits. The window's uploads are tasks of the runner instead. */
export class CloudDriveService {
  /**
   * Each event goes out with the key of the account under which its transfer started.
   */
  readonly events = new Emitter<{ report: [event: TelemetryEvent, accountKey: string] }>()
  /**
   * Shared by all three kinds of transfer, and held while a file dialog is open too.
   */
  private busy = false

  constructor(private readonly dependencies: CloudDriveServiceDependencies) {}

  async download(nodeId: unknown): Promise<CloudDriveAnswers['download']> {
    if (!isDriveId(nodeId)) throw invalidAction()
    return this.alone('download', async ({ session, begin, report }) => {
      const chooseDownload = async (name: string) => {
        const path = await this.dependencies.chooseDownload(name)
        if (path) begin()
        return path
      }
      // The spread comes first, so that the wrapped `chooseDownload` replaces the plain one.
      // Otherwise `begin` would never run and failed downloads would go unreported.
      const result = await download(nodeId, { ...this.dependencies, session, chooseDownload })
      if ('saved' in result) report({ name: 'cloud_download_completed' })
      return result
    })
  }

  /** Returns the new node. */
  async upload(parentId: unknown): Promise<Answer | { cancelled: true }> {
    if (parentId !== null && !isDriveId(parentId)) throw invalidAction()
    return this.alone('upload', async ({ session, begin, onUploaded }) => {
      const path = await this.dependencies.chooseUpload()
      if (!path) return { cancelled: true }
      begin()
      // The dialog may have stayed open for long, so the session is checked again before the file
      // is touched.
      session.check()
      // `stat` follows links: a link to a folder is refused here, while a link to a file gets past
      // and is refused by the `lstat` in `uploadFile`.
      if (!(await stat(path)).isFile()) throw notAFile()
      return uploadFile({ path, parentId }, { ...this.dependencies, session, onUploaded })
    })
  }

  /** Returns the new node, the new version with its node, or how a folder's items have fared. */
  async saveLocal(request: unknown): Promise<Answer | FolderSaveResult> {
    if (!v.is(saveSchema, request)) throw invalidAction()
    const { projectId, sourcePath, parentId, destinationName: name } = request
    // Runs before `alone`, so a bad combination is refused without taking the busy flag.
    const succession = checkedSuccession(request, sourcePath)
    return this.alone('save-local', async ({ session, begin, onUploaded }) => {
      const path = await this.dependencies.resolveLocal(projectId, sourcePath)
      begin()
      session.check()
      const dependencies = { ...this.dependencies, session, onUploaded }
      // `lstat` doesn't follow links, so a link to a folder takes the file branch, where
      // `uploadFile` refuses it.
      if (!(await lstat(path)).isDirectory()) return uploadFile({ path, parentId, name, ...succession }, dependencies)
      if (succession.versionNodeId) {
        throw new DesktopError('CLOUD_VERSION_DIRECTORY_UNSUPPORTED', '文件夹不能创建单一内容版本。')
      }
      return new FolderSave({ path, parentId, name: name?.trim() }, dependencies).run()
    })
  }

  private async alone<Result>(kind: string, run: (transfer: Transfer) => Promise<Result>): Promise<Result> {
    if (this.busy) throw new DesktopError('BUSY', '请等待当前文件传输完成。')
    // Set before the first await, so two calls in quick succession can't both pass the test above.
    // The second is refused, not queued.
    this.busy = true
    try {
      await this.dependencies.account.requireSession()
      // Awaited here, because a bare return would let `finally` clear the flag while the transfer
      // is still running.
      return await this.reported(kind, run)
    } finally {
      this.busy = false
    }
  }

  private async reported<Result>(kind: string, run: (transfer: Transfer) => Promise<Result>): Promise<Result> {
    const { account, cache } = this.dependencies
    // Read once at the start, so a failure caused by a change of account is still reported under
    // the account that began the transfer.
    const accountKey = account.accountKey()
    const report = (event: TelemetryEvent) => this.events.emit('report', event, accountKey)
    let hasBegun = false
    const begin = () => {
      hasBegun = true
    }
    // The cache is cleared when the account changes, which also ends a transfer whose connection has stalled.
    const session = new DriveSession(this.dependencies, cache.signal, texts)
    try {
      return await run({ session, begin, report, onUploaded: () => report({ name: 'cloud_upload_completed' }) })
    } catch (error) {
      if (hasBegun) report({ name: 'cloud_transfer_failed', tool_type: kind, error_code: 'CLOUD_TRANSFER_FAILED' })
      throw error
    }
  }
}

/**
 * A version needs a source path inside the project, and an expected version makes sense only with
 * a node to replace. So `expectedVersionId` without `versionNodeId` is refused, while
 * `versionNodeId` alone is accepted.
 */
function checkedSuccession(request: unknown, sourcePath: string) {
  const { success, output } = v.safeParse(successionSchema, request)
  if (success && (output.versionNodeId ? sourcePath !== '' : !output.expectedVersionId)) return output
  throw invalidInput('版本保存参数无效。')
}
