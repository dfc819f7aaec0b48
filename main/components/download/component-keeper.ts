import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { parseJson } from '../../../lib/pure/records.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { type ReleaseLock, takeLock } from '../component-lock.ts'
import { verifyEnvelope } from '../signed-envelope.ts'
import { StatusBoard } from '../status-board.ts'
import { type Trust, targetName } from '../target.ts'
import { ComponentDownloader } from './component-downloader.ts'
import { describeFailure, errorSummary } from './download-failures.ts'
import type { ComponentWording } from './wording.ts'

/** What both downloaded components are given. */
export interface ComponentDependencies {
  root: string
  trust: Trust
  lockTimeoutMs?: number
  retryDelayMs?: number
}

/** What one kind of component says about itself. */
export interface ComponentKind<Descriptor> {
  wording: ComponentWording
  lockName: string
  downloadTimeoutMs: number
  /** The status until something is found on the disk. */
  missing: ComponentStatus
  /** The message for a descriptor that is forged or malformed. */
  invalidDescriptor: string
  descriptorUrl(trust: Trust): string
  checkDescriptor(descriptor: unknown, trust: Trust): Descriptor
  /** What the status shows of it. */
  factsOf(descriptor: Descriptor): Partial<ComponentStatus>
}

const descriptorLimitBytes = 64 * KiB

/**
 * What the Office component and Blender's installer have in common: the signed descriptor, the lock, one preparation
 * at a time, the record of the last failure, and the end.
 */
export class ComponentKeeper<Descriptor> {
  readonly board: StatusBoard
  readonly downloader: ComponentDownloader
  /** Known once a preparation has fetched it, in this run or an earlier one. */
  descriptor: Descriptor | undefined
  preparation: Promise<string> | undefined
  isUnderMaintenance = false
  private readonly life = new AbortController()

  constructor(
    private readonly kind: ComponentKind<Descriptor>,
    private readonly dependencies: ComponentDependencies,
  ) {
    const unavailable: ComponentStatus = { phase: 'unavailable', message: kind.wording.unavailable }
    this.board = new StatusBoard(this.isPublished ? kind.missing : unavailable)
    this.downloader = new ComponentDownloader({ ...kind, ...dependencies, board: this.board })
  }

  get signal(): AbortSignal {
    return this.life.signal
  }

  /** Builds for the other systems have no published digests. */
  get isPublished(): boolean {
    return targetName(this.dependencies.trust) === 'linux-x64'
  }

  async restoreDescriptor(): Promise<Descriptor | undefined> {
    try {
      return this.adopt(await readFile(this.descriptorPath, 'utf8'))
    } catch {
      // The next preparation fetches it again.
      return undefined
    }
  }

  /** The host may have published another build since the last time. */
  async fetchDescriptor(): Promise<Descriptor> {
    const url = this.kind.descriptorUrl(this.dependencies.trust)
    const text = await this.downloader.fetchText(url, descriptorLimitBytes, this.signal)
    const descriptor = this.adopt(text)
    await writeAtomic(this.descriptorPath, text)
    return descriptor
  }

  refuseIfClosed(): void {
    if (this.signal.aborted) throw new DesktopError('SHUTTING_DOWN', '应用正在退出。')
  }

  busy(message = this.kind.wording.busy): DesktopError {
    return new DesktopError(`${this.kind.wording.prefix}_BUSY`, message)
  }

  async lock(waitMs = 0): Promise<ReleaseLock> {
    const release = await takeLock(join(this.dependencies.root, this.kind.lockName), { waitMs, signal: this.signal })
    if (!release) throw this.busy()
    return release
  }

  /** Runs `work` under the lock, or joins the preparation that runs. */
  prepare(work: () => Promise<string>): Promise<string> {
    if (this.isUnderMaintenance) throw this.busy(this.kind.wording.underMaintenance)
    this.preparation ??= this.prepareLocked(work)
      .catch(cause => this.fail(cause))
      .finally(() => {
        this.preparation = undefined
      })
    return this.preparation
  }

  /** A verification or removal, which waits for nothing. */
  async maintain(work: () => Promise<Partial<ComponentStatus>>): Promise<ComponentStatus> {
    if (this.preparation || this.isUnderMaintenance) throw this.busy()
    this.isUnderMaintenance = true
    try {
      const release = await this.lock()
      return this.board.publish(await work().finally(release))
    } finally {
      this.isUnderMaintenance = false
    }
  }

  async close(): Promise<void> {
    this.life.abort()
    // Whoever started it hears of its failure.
    await this.preparation?.catch(() => {})
  }

  private get descriptorPath(): string {
    return join(this.dependencies.root, 'descriptor.json')
  }

  private adopt(envelope: string): Descriptor {
    const { trust } = this.dependencies
    const { wording, invalidDescriptor: message } = this.kind
    const use = { payloadLimit: descriptorLimitBytes, checksShape: true, code: `${wording.prefix}_CONFIG`, message }
    this.descriptor = this.kind.checkDescriptor(verifyEnvelope(parseJson(envelope), trust.keys, use), trust)
    this.board.publish(this.kind.factsOf(this.descriptor))
    return this.descriptor
  }

  private async prepareLocked(work: () => Promise<string>): Promise<string> {
    const { lockTimeoutMs = 1_200_000 } = this.dependencies
    this.downloader.attempt = 0
    this.board.publish({ phase: 'checking', message: this.kind.wording.checking })
    const release = await this.lock(lockTimeoutMs)
    return work().finally(release)
  }

  private async fail(cause: unknown): Promise<never> {
    const { phase, version, downloaded = 0 } = this.board.state
    const isClosed = this.signal.aborted
    const failure = describeFailure(cause, this.kind.wording, { isClosed, isDownloading: phase === 'downloading' })
    if (!isClosed) {
      const { attempt } = this.downloader
      const record = { at: new Date().toISOString(), version, phase, attempt, downloaded, error: errorSummary(failure) }
      const path = join(this.dependencies.root, 'last-error.json')
      // Often the disk is the very cause. The status tells the failure all the same.
      await writeFile(path, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o600 }).catch(() => {})
    }
    this.board.publish({ phase: 'error', message: failure.message })
    throw failure
  }
}
