import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type PreviewFile,
  type SequencePreviewReply,
  sequenceFileVersion,
  sequenceFormatOf,
} from '../../../common/files/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { withEntry } from '../guarded-path.ts'
import { cancelledError, SequenceGrant } from './sequence-grant.ts'
import { checkReadFields, readSequenceRequest } from './sequence-request.ts'

interface SequencePreviewHostDependencies {
  /** The built `workers/sequence-preview-worker.ts`. */
  workerPath: string
  /** Another value means another account, or another sign-in. */
  generation(): unknown
}

/** Returns nothing for a name that is no sequence file's. */
export type GrantSequencePreview = SequencePreviewHost['grant']

const maxGrants = 128
const maxWorkers = 2

const busyError = (message: string) => new DesktopError('SEQUENCE_BUSY', message)
const accountChangedError = () => new DesktopError('SESSION_CHANGED', '账户已变化。')
const statusOf = (path: string) => lstat(path, { bigint: true })

/** Lets the window read sequence files by a token. Workers do the parsing; this thread only looks at a file's status. */
export class SequencePreviewHost {
  /** By token, the least recently used first. */
  private readonly grants = new Map<string, SequenceGrant>()

  constructor(private readonly dependencies: SequencePreviewHostDependencies) {}

  /** For a file in a project, `path` is the one that `withEntry` gives. The grant holds for that very file only. */
  readonly grant = async (name: string, path: string, displayPath: string): Promise<PreviewFile | undefined> => {
    const format = sequenceFormatOf(name)
    if (!format) return undefined
    const generation = this.dependencies.generation()
    const status = await statusOf(path)
    if (!status.isFile()) throw new DesktopError('INVALID_PATH', '请选择真实的普通序列文件。')
    // The last name isn't resolved: it may have become a link by now.
    const realPath = join(await realpath(dirname(path)), basename(path))
    if (!(await withEntry({ path: realPath }, statusOf)).isFile() || generation !== this.dependencies.generation()) {
      throw new DesktopError('SESSION_CHANGED', '文件或账户已变化，请重新打开。')
    }
    const version = sequenceFileVersion(status)
    // Nobody can read by them again, and a file that grows while it is shown would take all the room with them.
    this.dropGrants(({ file }) => file.path === realPath && file.version !== version)
    this.makeRoomForGrant()
    const token = newId()
    const file = { path: realPath, name, format, version }
    this.grants.set(token, new SequenceGrant(file, generation, this.dependencies.workerPath))
    const sequence = { token, version, format, parserVersion: 'vrd-sequence-1' } as const
    return { name, path: displayPath, text: '', kind: 'sequence', sequence, size: Number(status.size) }
  }

  async action(payload: unknown): Promise<SequencePreviewReply> {
    const request = readSequenceRequest(payload)
    const { kind, token, requestId } = request
    const grant = this.grants.get(token)
    if (!grant || !this.isCurrent(grant)) throw new DesktopError('SESSION_CHANGED', '预览已失效，请重新打开文件。')
    if (kind === 'cancel' || kind === 'release') {
      grant.stop()
      return { requestId, version: grant.file.version }
    }
    checkReadFields(request)
    const { epoch } = grant
    if (grant.isBusy) throw busyError('正在读取序列。')
    if (sequenceFileVersion(await withEntry(grant.file, statusOf)) !== grant.file.version) {
      throw new DesktopError('FILE_CHANGED', '磁盘文件已变化，请重新打开。')
    }
    if (grant.epoch !== epoch) throw cancelledError()
    if (grant.isBusy) throw busyError('正在读取序列。')
    const checkAccount = () => {
      if (!this.isCurrent(grant)) throw accountChangedError()
    }
    // Dropping a grant stops it, so the epoch has shown that it is still held.
    checkAccount()
    if (!grant.hasWorker) this.makeRoomForWorker()
    this.grants.delete(token)
    this.grants.set(token, grant)
    return grant.ask(request, checkAccount)
  }

  clear(): void {
    for (const grant of this.grants.values()) grant.stop()
    this.grants.clear()
  }

  private isCurrent(grant: SequenceGrant): boolean {
    return grant.generation === this.dependencies.generation()
  }

  private makeRoomForGrant(): void {
    if (this.grants.size < maxGrants) return
    const idle = [...this.grants.values()].find(grant => !grant.isBusy)
    if (!idle) throw busyError('序列预览忙，请关闭一个预览后重试。')
    this.dropGrants(grant => grant === idle)
  }

  private dropGrants(isOver: (grant: SequenceGrant) => boolean): void {
    for (const [token, grant] of this.grants) {
      if (!isOver(grant)) continue
      grant.stop()
      this.grants.delete(token)
    }
  }

  private makeRoomForWorker(): void {
    const working = [...this.grants.values()].filter(grant => grant.hasWorker)
    if (working.length < maxWorkers) return
    const idle = working.find(grant => !grant.isBusy)
    if (!idle) throw busyError('两个序列解析任务正在执行，请稍后重试。')
    idle.stop()
  }
}
