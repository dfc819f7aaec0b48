/*
 * Keeps one LibreOffice installation usable and lends it out. A start verifies what is on disk,
 * ensureReady installs or mends it, and acquire hands the program to a conversion under the
 * keeper's lock. The field for the verified installation links these paths: verification and
 * preparation set it, while maintenance and a vanished program clear it. Leases are counted, so
 * that maintenance is refused while one is out and disposal can wait for them. Progress and
 * results go out through the keeper's board.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { freeBytes } from '../disk.ts'
import { type ComponentDependencies, ComponentKeeper } from '../download/component-keeper.ts'
import type { OfficeLease } from './office-converter.ts'
import type { OfficeComponentDescriptor } from './office-descriptor.ts'
import { OfficeInstallation } from './office-installation.ts'
import { officeKind } from './office-kind.ts'

const ready = { phase: 'ready', message: 'Office 预览组件已就绪。' } as const
const incomplete = { phase: 'missing', message: '未找到完整的 Office 组件，请重新安装。' } as const
const spareBytes = 64 * MiB

/** Installs LibreOffice on demand, and lends it to conversions. */
export class OfficeComponent {
  private readonly keeper: ComponentKeeper<OfficeComponentDescriptor>
  /**
   * Holds one promise for each lease, resolved on release. Its size is the published active count.
   */
  private readonly leases = new Set<Promise<void>>()
  /** The installation, while it is known to be whole. */
  private verified: OfficeInstallation | undefined

  constructor(private readonly dependencies: ComponentDependencies) {
    this.keeper = new ComponentKeeper(officeKind, dependencies)
  }

  get state(): ComponentStatus {
    return this.keeper.board.state
  }

  get events() {
    return this.keeper.board.events
  }

  async initialize(): Promise<ComponentStatus> {
    await this.keeper.restoreDescriptor()
    return (await this.verify()) ? this.keeper.board.publish(ready) : this.state
  }

  /** Returns the path of the entry program. */
  async ensureReady(): Promise<string> {
    this.refuseUnlessUsable()
    // A verified installation is returned without touching the disk. Otherwise the keeper runs the
    // preparation, which verifies before it installs.
    return this.verified?.program ?? this.keeper.prepare(() => this.prepare())
  }

  async acquire(): Promise<OfficeLease> {
    const { keeper, verified } = this
    this.refuseUnlessUsable()
    if (keeper.isUnderMaintenance) throw keeper.busy('Office 组件正在维护。')
    if (keeper.preparation) throw keeper.busy('Office 组件正在准备，可以继续查看其他文件。')
    if (!verified) {
      const message = '此文件需要 Office 预览组件，可在应用中的插件页面选择安装，或使用默认应用打开。'
      throw new DesktopError('OFFICE_REQUIRED', message)
    }
    // Counted before waiting for the lock, with no await since the checks above, so manage already
    // sees this lease and refuses while the lock is still pending. If the lock fails, the count is
    // taken back, or dispose would wait for ever.
    const uncount = this.countLease()
    const unlock = await keeper.lock().catch(error => {
      uncount()
      throw error
    })
    const release = () => unlock().finally(uncount)
    // This looks just for a regular file. Computing the digest again for each conversion would be
    // slow, so a changed program is noticed by a verification instead.
    if (await verified.hasProgram()) return { path: verified.program, signal: keeper.signal, release }
    this.verified = undefined
    await release()
    const { message } = keeper.board.publish({ phase: 'missing', message: 'Office 组件已移除，请选择重新安装。' })
    throw new DesktopError('OFFICE_REQUIRED', message)
  }

  async manage(kind: 'verify' | 'remove'): Promise<ComponentStatus> {
    this.refuseUnlessUsable()
    if (this.leases.size > 0) throw this.keeper.busy()
    return this.keeper.maintain(async () => {
      // Forgotten before any file is touched, so a removal that fails halfway doesn't leave an
      // installation that still passes for verified.
      this.verified = undefined
      if (kind === 'remove') {
        await this.installation?.remove().catch(error => {
          this.keeper.board.publish(incomplete)
          throw error
        })
        return { phase: 'missing', downloaded: 0, message: 'Office 组件已移除，可按需重新安装。' }
      }
      if (await this.verify()) return { phase: 'ready', message: 'Office 组件校验通过。' }
      return incomplete
    })
  }

  async dispose(): Promise<void> {
    // The keeper is closed before the leases are awaited. In the other order an endless conversion
    // would hold up the disposal until its own time limit.
    await this.keeper.close()
    await Promise.all(this.leases)
  }

  private get installation(): OfficeInstallation | undefined {
    const { descriptor } = this.keeper
    // Built anew at each read from the current descriptor, and undefined as long as there is none.
    return descriptor && new OfficeInstallation(this.dependencies.root, descriptor)
  }

  private refuseUnlessUsable(): void {
    this.keeper.refuseIfClosed()
    if (this.keeper.isPublished) return
    throw new DesktopError('OFFICE_UNAVAILABLE', '此平台的 Office 预览组件尚未发布，可以使用默认应用打开。')
  }

  private async verify(): Promise<OfficeInstallation | undefined> {
    const { installation } = this
    this.verified = (await installation?.isValid()) ? installation : undefined
    return this.verified
  }

  private async prepare(): Promise<string> {
    await rm(join(this.dependencies.root, 'staging'), { recursive: true, force: true })
    // Verifying first adopts an installation that is whole on disk but not known to be, without
    // any download.
    this.verified = (await this.verify()) ?? (await this.install())
    this.keeper.board.publish(ready)
    return this.verified.program
  }

  private async install(): Promise<OfficeInstallation> {
    const { keeper } = this
    const { root } = this.dependencies
    const installation = await keeper.fetchDescriptor().then(
      descriptor => new OfficeInstallation(root, descriptor),
      async error => {
        // An archive that is at hand installs without the host.
        const known = this.installation
        // When the component is closing, the fetch error goes on to the caller, even if an archive
        // would allow an install.
        if (known && !keeper.signal.aborted && (await known.hasArchive())) return known
        throw error
      },
    )
    const { descriptor, archive } = installation
    // The archive, the unpacked files and a reserve must fit side by side. An archive of 300 MiB
    // that unpacks to 900 MiB needs 1264 MiB free. The sum is the same when the archive is already
    // there.
    if ((await freeBytes(root)) < descriptor.bytes + descriptor.installedBytes + spareBytes) {
      throw new DesktopError('OFFICE_DISK', '磁盘空间不足，无法安装 Office 预览组件。')
    }
    if (!(await installation.hasArchive())) await keeper.downloader.fetchFile(descriptor, archive, keeper.signal)
    keeper.board.publish({
      phase: 'installing',
      message: '正在安装并校验 Office 预览组件。',
      downloaded: descriptor.bytes,
    })
    await installation.install(keeper.signal)
    return installation
  }

  /** Returns the function that takes it off the count again. */
  private countLease(): () => void {
    const { promise, resolve } = deferred()
    const publish = () => this.keeper.board.publish({ active: this.leases.size })
    this.leases.add(promise)
    publish()
    return () => {
      // Only the first call finds the promise in the set, so a repeated release neither publishes
      // again nor lowers the count twice.
      if (this.leases.delete(promise)) publish()
      resolve()
    }
  }
}
