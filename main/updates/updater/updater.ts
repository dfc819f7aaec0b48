/*
 * Takes an update from the feed check through the download to its installation and publishes each
 * step as an `UpdateState`. `check` and `confirm` run their work through `alone`, which marks the
 * updater busy and hands out an abort signal with a time limit. A finished download leaves its
 * release in `release`, and `confirm` needs that together with the phase `ready`. It reads the
 * feed again and verifies the cached file before the install step gets either. After construction
 * the state changes only through `set`, which adds the channel preference and emits events until
 * `close` is called.
 */
import { join } from 'node:path'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import {
  initialUpdateState,
  type PublicChannel,
  type UpdateChannel,
  type UpdateState,
} from '../../../common/updates/index.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { factsOf } from '../feed/feed-address.ts'
import { readFeed } from '../feed/read-feed.ts'
import { type FeedReader, isInstallerIntact, type UpdateRelease } from '../feed/update-release.ts'
import { type ChannelPreference, isPublicChannel } from './channel-preference.ts'
import { downloadInstaller } from './download-installer.ts'

/**
 * The channel fields of `FeedReader` are left out because the updater adds its own, changing
 * preference to each feed request.
 */
export interface UpdaterDependencies extends Omit<FeedReader, keyof ChannelPreference> {
  downloadFolder: string
  preference: ChannelPreference
  clock: Clock
  /** How long nothing may arrive during a check and its download. */
  silenceLimitMs?: number
}

interface UpdaterEvents {
  /** Comes with every chunk of a download. */
  change: [UpdateState]
  /** A change of phase, message or percent. */
  'visible-change': [UpdateState]
}

/** Returns what to tell the user, where that isn't the usual. */
export type InstallStep = (release: UpdateRelease, installer: string) => Promise<string | undefined>

/**
 * Covers the whole confirmation, as `confirm` never restarts the limit. Only the feed request in
 * `checkAgain` gets the signal, so an install step that takes longer isn't interrupted.
 */
const confirmLimitMs = 15_000

/** Finds a release, downloads it, and holds it until the user confirms. It does one thing at a time. */
export class Updater {
  readonly events = new Emitter<UpdaterEvents>()
  private current: UpdateState
  private preference: ChannelPreference
  /** The one that is ready. */
  private release: UpdateRelease | undefined
  /**
   * While this is true, `check` returns the current state, whereas `selectChannel` and `confirm`
   * throw.
   */
  private busy = false
  private closed = false
  /**
   * Set only while `alone` runs, so that `close` has something to abort.
   */
  private requests: AbortController | undefined
  /**
   * Stays set after it has settled, when awaiting it costs nothing. `confirm` doesn't assign it,
   * so `close` can't end up waiting for an installation.
   */
  private checking: Promise<unknown> | undefined

  constructor(private readonly dependencies: UpdaterDependencies) {
    this.preference = dependencies.preference
    this.current = { ...initialUpdateState, ...this.preference }
  }

  get state(): UpdateState {
    return this.current
  }

  get selectedChannel(): UpdateChannel {
    return this.preference.channel
  }

  showIdle(message: string): void {
    this.set({ phase: 'idle', message })
  }

  /** Never fails: what went wrong stands in the state. */
  async check(): Promise<UpdateState> {
    if (this.busy || this.closed) return this.state
    // The time starts anew with each progress report. With the default, a download of an hour
    // passes as long as no gap between reports reaches ten minutes.
    const { silenceLimitMs = 600_000 } = this.dependencies
    this.checking = this.alone(silenceLimitMs, (...limits) => this.findAndDownload(...limits))
    await this.checking
    return this.state
  }

  async selectChannel(channel: unknown, store: (channel: PublicChannel) => Promise<void>): Promise<UpdateState> {
    if (this.selectedChannel === 'internal') throw new DesktopError('CHANNEL_ISOLATED', '内测版不能切换公开通道。')
    if (!isPublicChannel(channel)) throw invalidInput('无效的更新通道。')
    if (this.busy || this.closed) throw new DesktopError('BUSY', '更新正在进行，请稍后切换。')
    // Keeps a check from starting while the choice is being stored. It has to be released before
    // the `check` at the end, which would otherwise return at once.
    this.busy = true
    try {
      // Comes first, so that a failed store leaves the preference, the held release and the state
      // as they were.
      await store(channel)
      // `selectedChannel` still gives the old channel here, since the object is built before it is
      // assigned. Once `switching` is true it stays so, even if the user goes back to the first
      // channel.
      this.preference = { channel, switching: this.preference.switching || channel !== this.selectedChannel }
      this.release = undefined
      this.showIdle('更新通道已选择，正在检查目标版本…')
    } finally {
      this.busy = false
    }
    return this.check()
  }

  async confirm(canInstall: boolean, install: InstallStep): Promise<UpdateState> {
    if (!canInstall) throw new DesktopError('PLATFORM_UNSUPPORTED', '当前系统尚未提供此更新方式。')
    const held = this.release
    // A failed installation leaves `release` set but the phase at `error`, so the phase has to be
    // tested too. The user then needs a new check before confirming again.
    if (this.busy || this.state.phase !== 'ready' || !held) throw notReady()
    await this.alone(confirmLimitMs, async signal => {
      try {
        const release = await this.checkAgain(held, signal)
        this.set({ ...this.state, phase: 'installing', message: '正在准备安装已验签的更新…' })
        const message = await install(release, this.cacheFile(release))
        // Back to `ready` with the release still held, so a user whose application stays open can
        // confirm once more.
        this.set({ ...this.state, phase: 'ready', message: message ?? '更新已准备，正在退出并启动新版。' })
      } catch (error) {
        this.set({ phase: 'error', message: sentenceFor(error, '安装未完成，请重试。') })
        throw error
      }
    })
    return this.state
  }

  /** Waits until a download has tidied up, but not for an installation, which is what ends the application. */
  async close(): Promise<void> {
    // Set before the abort, so that the state which the aborted work leaves behind is kept but no
    // longer emitted.
    this.closed = true
    this.requests?.abort()
    await this.checking
  }

  private async findAndDownload(signal: AbortSignal, restartLimit: () => void): Promise<void> {
    this.release = undefined
    this.set({ phase: 'checking', message: '正在检查新版本…' })
    // Tells two failures apart: before a release is known the phase becomes `error`, afterwards
    // `available` with its version and notes.
    let found: UpdateRelease | undefined
    try {
      const feed = await this.feed(signal)
      const checkedAt = new Date(this.dependencies.clock.now()).toISOString()
      if (feed === 'empty') {
        this.set({ phase: 'no-release', message: '更新服务已就绪，当前通道尚未发布版本。', checkedAt })
      } else if (!feed) {
        this.set({ phase: 'current', message: '当前已是该通道的最新版本。', checkedAt })
      } else {
        found = feed
        await this.download(feed, checkedAt, { signal, restartLimit })
      }
    } catch (error) {
      const message = sentenceFor(error, '更新检查或下载失败，当前版本不受影响。')
      this.set(
        found
          ? { phase: 'available', message, version: found.version, notes: found.notes }
          : { phase: 'error', message },
      )
    }
  }

  private async download(
    release: UpdateRelease,
    checkedAt: string,
    { signal, restartLimit }: { signal: AbortSignal; restartLimit: () => void },
  ): Promise<void> {
    const { version, notes, size } = release
    const { channel, switching } = this.preference
    const message = switching && channel === 'stable' ? '正在准备最新稳定版…' : '发现新版本，正在准备后台下载…'
    this.set({ phase: 'downloading', message, version, notes, progress: 0, checkedAt })
    // Each state replaces the whole previous one, so version and notes are passed along with every
    // report.
    const onProgress = (progress: number) => {
      restartLimit()
      this.set({ phase: 'downloading', message: '正在后台下载更新…', version, notes, progress, size })
    }
    await downloadInstaller(release, this.cacheFile(release), { onProgress, signal })
    // Assigned only once the download has resolved, so a failed or aborted one leaves nothing to
    // confirm.
    this.release = release
    const readyMessage =
      this.dependencies.platform === 'win32'
        ? '新版本已通过发布清单签名与文件校验。安装包未做 Windows 代码签名，可以更新并重启。'
        : '新版本已通过发布签名与文件校验，可以更新并重启。'
    this.set({ phase: 'ready', message: readyMessage, version, notes, progress: 100, size, checkedAt })
  }

  /** Hours may have passed since the download, for the maker to withdraw the release and for the file to change. */
  private async checkAgain(held: UpdateRelease, signal: AbortSignal): Promise<UpdateRelease> {
    const fresh = await this.feed(signal)
    const identity = ['version', 'sha512', 'url', 'size'] as const
    // The type test turns away `'empty'` and `undefined`, which mean that the feed no longer
    // offers anything. The same version with another `sha512` counts as changed as well.
    if (typeof fresh !== 'object' || identity.some(key => fresh[key] !== held[key])) {
      throw new DesktopError('UPDATE_WITHDRAWN', '该版本已变更或撤回，请重新检查更新。')
    }
    if (!(await isInstallerIntact(this.cacheFile(fresh), fresh))) {
      throw new DesktopError('CHECKSUM_FAILED', '缓存安装包已改变，请重新检查更新。')
    }
    return fresh
  }

  private feed(signal: AbortSignal) {
    // `dependencies.preference` is only the initial choice; spreading the current one makes a
    // switch of channel count from the next request.
    return readFeed({ ...this.dependencies, ...this.preference }, this.dependencies.clock, signal)
  }

  /**
   * The path depends on the version and the platform's suffix alone, so `download` and
   * `checkAgain` arrive at the same file. Version 1.4.0 gives a name that starts with `vrd-1.4.0`.
   */
  private cacheFile({ version }: UpdateRelease): string {
    return join(this.dependencies.downloadFolder, `vrd-${version}${factsOf(this.dependencies).installerSuffix}`)
  }

  /**
   * Doesn't refuse a second caller: each must test `busy` first, with no `await` between the test
   * and this call.
   */
  private async alone(
    limitMs: number,
    work: (signal: AbortSignal, restartLimit: () => void) => Promise<void>,
  ): Promise<void> {
    const requests = new AbortController()
    // `unref` lets the process exit while the limit is pending, and `refresh` later restarts the
    // full time on the same timer.
    const limit = setTimeout(() => requests.abort(), limitMs).unref()
    this.busy = true
    this.requests = requests
    try {
      await work(requests.signal, () => void limit.refresh())
    } finally {
      clearTimeout(limit)
      // A response that was refused unread would keep its connection.
      requests.abort()
      this.requests = undefined
      this.busy = false
    }
  }

  /**
   * Fields that are left out are dropped, not carried over, which is why `confirm` spreads the old
   * state to keep version and notes.
   */
  private set(state: UpdateState): void {
    const before = this.current
    this.current = { ...state, ...this.preference }
    if (this.closed) return
    this.events.emit('change', this.current)
    if (state.phase !== before.phase || state.message !== before.message || state.progress !== before.progress) {
      this.events.emit('visible-change', this.current)
    }
  }
}

export const notReady = () => new DesktopError('UPDATE_NOT_READY', '没有已准备好的更新。')

/**
 * Errors of other kinds are replaced by the fallback, so their raw text doesn't reach the user.
 */
const sentenceFor = (error: unknown, fallback: string) => (error instanceof DesktopError ? error.message : fallback)
