/*
 * Prepares, repairs, cleans up and leases out the managed computing environment, and reports each
 * step on one status board. A preparation gets an envelope, verifies it and plans a folder. Then,
 * inside the disk queue and under a lock file, it obtains the payload, unpacks it, checks it and
 * records it as current. Sessions lease whichever deployment is current when they ask. The
 * `preparation` field keeps a second preparation from starting beside a running one and makes a
 * cleanup refuse. `initialize` comes first, since it removes a stale lock and looks for an earlier
 * deployment.
 */
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import type { ScienceLease } from '../../agent/index.ts'
import { removeStaleLock, takeLock } from '../component-lock.ts'
import { freeBytes } from '../disk.ts'
import { StatusBoard } from '../status-board.ts'
import type { Trust } from '../target.ts'
import { type Deployment, findCurrentDeployment, isThere, planDeployment, recordAsCurrent } from './deployments.ts'
import { fetchEnvelope, obtainPayload } from './science-downloads.ts'
import { ScienceLeases } from './science-leases.ts'
import { verifyScienceManifest } from './science-manifest.ts'
import { checkHealth, type ScienceTools, unpack } from './science-tools.ts'

export interface ScienceDependencies {
  root: string
  tools: ScienceTools
  appVersion: string
  trust: Trust
}

interface InstallOptions {
  /** Files that the user has chosen, in place of the downloads. */
  imported?: { envelope: unknown; payload: string }
  repair?: boolean
}

/**
 * With `force`, deleting a folder that doesn't exist succeeds, which `deploy` relies on for a
 * first installation.
 */
const wholly = { recursive: true, force: true }
const absent = { phase: 'absent', message: '基础计算环境尚未安装。普通对话可继续使用。' } as const
const ready = { phase: 'ready', message: '基础计算环境已就绪。' } as const

/** The one managed Python and R. A preparation that fails or is cancelled never touches the current deployment. */
export class ScienceEnvironment {
  private readonly board = new StatusBoard({ ...absent, activeSessions: 0 })
  private readonly leases: ScienceLeases
  /** A preparation that is asked for during a cleanup waits for it. */
  private readonly disk = new SerialQueue()
  private preparation: { done: Promise<void>; cancel: AbortController } | undefined
  private current: Deployment | undefined

  constructor(private readonly dependencies: ScienceDependencies) {
    this.leases = new ScienceLeases({ root: dependencies.root, board: this.board })
  }

  get state(): ComponentStatus {
    return this.board.state
  }

  async initialize(): Promise<void> {
    const { root } = this.dependencies
    // It may be a link to a disk that isn't there. The application starts all the same, and an installation fails.
    await mkdir(root, { recursive: true }).catch(() => {})
    await removeStaleLock(this.lockPath)
    await this.lookForCurrent()
  }

  /** Never fails: the outcome is the status. While a preparation runs, that one is returned. */
  install(options: InstallOptions = {}): Promise<void> {
    // Nothing is awaited between this check and the assignment below, so two calls can't both
    // start a preparation.
    if (this.preparation) return this.preparation.done
    const cancel = new AbortController()
    const done = this.prepare(options, cancel.signal)
      .catch(error => outcomeOf(error, cancel.signal))
      .then(outcome => {
        // Cleared before the outcome is published, so that a new preparation is possible by the
        // time the final status shows.
        this.preparation = undefined
        this.board.publish(outcome)
      })
    // The callbacks above run in a later microtask at the earliest, so they can't clear the field
    // before it is set here.
    this.preparation = { done, cancel }
    return done
  }

  cancel(): ComponentStatus {
    // This only signals. The status returned is that of the moment, and "cancelled" follows when
    // the running step has given up. After the health check nothing looks at the signal any more,
    // so a late cancel still ends as ready.
    this.preparation?.cancel.abort()
    return this.state
  }

  async cleanup(): Promise<ComponentStatus> {
    // It refuses instead of waiting, because the folder being filled is neither current nor leased
    // yet and would be deleted below.
    if (this.preparation) throw new DesktopError('SCIENCE_BUSY', '环境准备中，请稍后清理。')
    const { root } = this.dependencies
    return this.disk.run(async () => {
      // Looked up afresh, because the loop spares just the current folder and the leased ones.
      await this.lookForCurrent()
      const names = (await unlessMissing(readdir(join(root, 'versions')))) ?? []
      for (const folder of names.filter(name => /^[\w.-]+$/.test(name)).map(name => join(root, 'versions', name))) {
        // One that can't be deleted is tried again by the next cleanup.
        if (folder !== this.current?.folder && !this.leases.holds(folder)) await rm(folder, wholly).catch(() => {})
      }
      await rm(join(root, 'downloads'), wholly)
      return this.board.publish({ message: '已清理下载缓存和未使用的旧环境。' })
    })
  }

  async acquire(): Promise<ScienceLease> {
    // A deployment whose files have gone is dropped here rather than leased. After this line
    // nothing is awaited until the lease is noted as held, so a cleanup can't come in between.
    await this.lookForCurrent()
    return this.leases.acquire(this.current)
  }

  async close(): Promise<void> {
    this.cancel()
    // This can't reject, because `install` turns failures into a status. Leases that are still
    // held are not released here.
    await this.preparation?.done
    await this.leases.tidied()
  }

  private get lockPath(): string {
    return join(this.dependencies.root, 'install.lock')
  }

  /** Its disk may come and go, and its files may be deleted: without them no session would start. */
  private async lookForCurrent(): Promise<void> {
    const { current } = this
    if (current && (await isThere(current))) return
    const found = await findCurrentDeployment(this.dependencies.root, envelope => this.verify(envelope))
    // A deployment may have finished during the awaits above. If `current` has changed meanwhile,
    // what was found is out of date and must not replace it.
    if (this.current !== current || found === current) return
    this.current = found
    // A running preparation owns the status, so its progress isn't overwritten.
    if (!this.preparation) this.board.publish(found ? { ...factsOf(found), ...ready } : absent)
  }

  private verify(envelope: unknown) {
    return verifyScienceManifest(envelope, this.dependencies.appVersion, this.dependencies.trust)
  }

  /** Returns the status that it ends with. */
  private async prepare({ imported, repair }: InstallOptions, signal: AbortSignal): Promise<Partial<ComponentStatus>> {
    // A repair needs no more of it than its manifest.
    if (!repair) await this.lookForCurrent()
    const { current } = this
    // Chosen files come first, and a repair reuses the current envelope and so rebuilds the same
    // version. A repair with nothing installed fetches an envelope like a first installation.
    const known = imported ?? (repair ? current : undefined)
    const envelope = known ? known.envelope : await this.fetch(signal)
    // The suffix gives a repair a new folder, so the old one stays until its replacement has
    // passed the checks. Without it, the comparison below would report the version as already
    // installed.
    const suffix = repair ? `-repair-${newId()}` : ''
    const target = planDeployment(this.dependencies.root, envelope, this.verify(envelope), suffix)
    if (target.folder === current?.folder) return { phase: 'ready', message: '此计算环境已安装。' }
    // `deploy` begins by deleting the target folder, which may be an older version that a session
    // still uses. A repair is also refused while the current folder is leased, although it writes
    // elsewhere.
    if (this.leases.holds(target.folder) || (repair && current && this.leases.holds(current.folder))) {
      throw new DesktopError('SCIENCE_IN_USE', '该环境仍被会话使用，请关闭相关会话后修复。')
    }
    // The queue orders this after a running cleanup of this instance. The lock file stands against
    // an installation that this queue doesn't know of.
    await this.disk.run(async () => {
      const release = await takeLock(this.lockPath)
      if (!release) throw new DesktopError('SCIENCE_BUSY', '另一项环境安装正在进行，请稍后重试。')
      await this.deploy(target, imported?.payload, signal).finally(release)
    })
    return { phase: 'ready', message: '基础计算环境已就绪，新启动的会话将使用此版本。' }
  }

  private fetch(signal: AbortSignal): Promise<unknown> {
    this.board.publish({ phase: 'downloading', progress: 0, message: '正在获取计算环境清单…' })
    return fetchEnvelope(this.dependencies.trust, signal)
  }

  private async deploy(target: Deployment, imported: string | undefined, signal: AbortSignal): Promise<void> {
    const { root, tools } = this.dependencies
    const { manifest, folder } = target
    // With 10 bytes packed and 20 installed, 20 + 2 × 10 = 40 bytes must be free, and exactly 40
    // is enough.
    if ((await freeBytes(root)) < manifest.installedBytes + 2 * manifest.bytes) {
      throw new DesktopError('SCIENCE_DISK', '可用空间不足，无法部署计算环境。')
    }
    // Named by its hash, so payloads of different versions don't overwrite each other. It stays
    // after the deployment, until a cleanup.
    const payload = join(root, 'downloads', `${manifest.sha256}.tar`)
    this.board.publish({ ...factsOf(target), phase: 'downloading', progress: 0, message: '正在准备计算环境载荷…' })
    await obtainPayload(manifest, payload, {
      imported,
      signal,
      onProgress: progress => this.board.publish({ progress }),
    })
    // Outside the `try`, so a cancel up to here leaves the target folder as it was.
    signal.throwIfAborted()
    try {
      // Leftovers of an interrupted attempt would otherwise mix with the new files.
      await rm(folder, wholly)
      await mkdir(folder, { recursive: true })
      this.board.publish({ phase: 'installing', progress: 100, message: '正在部署 Python、R 与基础科学计算包…' })
      await unpack(tools, payload, target, signal)
      this.board.publish({ phase: 'checking', message: '正在检查解释器、包和绘图能力…' })
      await checkHealth(tools, root, target, signal)
      // Recorded only after the health check, and on disk before in memory, so a failure in an
      // earlier step leaves the former deployment current.
      await recordAsCurrent(root, target)
      this.current = target
    } catch (error) {
      await rm(folder, wholly)
      throw error
    }
  }
}

function factsOf({ manifest: { version, bytes, installedBytes } }: Deployment): Partial<ComponentStatus> {
  return { version, bytes, installedBytes }
}

function outcomeOf(error: unknown, signal: AbortSignal): Partial<ComponentStatus> {
  // Tested first, because a cancelled step may reject with an error of its own kind, which would
  // otherwise be shown as a failure.
  if (signal.aborted) return { phase: 'cancelled', message: '已取消准备，现有环境仍可使用。' }
  if (error instanceof DesktopError) return { phase: 'error', message: error.message }
  console.error('The science environment could not be prepared:', error)
  return { phase: 'error', message: '计算环境准备失败，可重试。现有环境未被替换。' }
}
