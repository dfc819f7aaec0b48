/*
 * Downloads Blender's installer into a folder under the root, checks it, and asks the system to
 * open or show it. The keeper holds what the operations share: the descriptor that names the
 * expected file, the published status, and the runs of downloading and upkeep. Call initialize
 * first, since it restores the descriptor, and without one no file on disk can be found. A file of
 * the right size counts as cached, which is enough to report or reveal it, but opening or reusing
 * it takes the full check.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ComponentStatus } from '../../../common/components/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { freeBytes, hasSize, isExpectedFile } from '../disk.ts'
import { type ComponentDependencies, ComponentKeeper } from '../download/component-keeper.ts'
import { type BlenderDescriptor, installerFileName } from './blender-descriptor.ts'
import { blenderKind } from './blender-kind.ts'

interface BlenderDependencies extends ComponentDependencies {
  openFile(path: string): Promise<void>
  revealFile(path: string): Promise<void>
}

const downloaded = { phase: 'downloaded', message: 'Blender 安装包已下载，可打开安装向导。' } as const
const incomplete = { phase: 'missing', message: '未找到完整的 Blender 安装包，请重新下载。' } as const
/**
 * Room beyond the installer itself: one of 300 MiB needs 364 MiB free before its download starts.
 */
const spareBytes = 64 * MiB

/** Fetches and keeps Blender's installer. Running it is up to the user. */
export class BlenderInstaller {
  private readonly keeper: ComponentKeeper<BlenderDescriptor>

  constructor(private readonly dependencies: BlenderDependencies) {
    this.keeper = new ComponentKeeper(blenderKind, dependencies)
  }

  get state(): ComponentStatus {
    return this.keeper.board.state
  }

  get events() {
    return this.keeper.board.events
  }

  async initialize(): Promise<ComponentStatus> {
    await this.keeper.restoreDescriptor()
    // Only the size is compared, which keeps the start quick. If nothing fits, the state stays as
    // the keeper has it.
    return (await this.findCached()) ? this.keeper.board.publish(downloaded) : this.state
  }

  /** Returns the installer's path. */
  async ensureDownloaded(): Promise<string> {
    this.refuseUnlessUsable()
    // Calls that overlap share one run and get the same path, and manage is refused as busy until
    // it ends.
    return this.keeper.prepare(() => this.prepare())
  }

  async open(): Promise<ComponentStatus> {
    // Asked first so that the two failures stay apart: no file of the right size means
    // BLENDER_REQUIRED, while the right size with wrong content means BLENDER_CHECKSUM.
    const path = await this.requireCached()
    // It may have lain there for months, and the system will run it with every right.
    if (!(await this.findVerified())) {
      // Publishing the missing phase makes the window offer the download again. The file itself
      // stays where it is, and the next ensureDownloaded finds that it fails the check and fetches
      // it anew.
      throw new DesktopError('BLENDER_CHECKSUM', this.keeper.board.publish(incomplete).message)
    }
    await this.dependencies.openFile(path).catch(cause => {
      throw new DesktopError('BLENDER_OPEN', '无法打开 Blender 安装包，可在文件夹中找到后手动安装。', undefined, {
        cause,
      })
    })
    return this.state
  }

  async reveal(): Promise<ComponentStatus> {
    // The size check is enough here, since showing a file in its folder doesn't run it.
    await this.dependencies.revealFile(await this.requireCached()).catch(cause => {
      throw new DesktopError('BLENDER_OPEN', '无法打开所在文件夹。', undefined, { cause })
    })
    return this.state
  }

  async manage(kind: 'verify' | 'remove'): Promise<ComponentStatus> {
    this.refuseUnlessUsable()
    return this.keeper.maintain(async () => {
      if (kind === 'verify') {
        return (await this.findVerified()) ? { phase: 'downloaded', message: 'Blender 安装包校验通过。' } : incomplete
      }
      // The whole folder goes, so installers left from other versions go with it. With force, a
      // folder that isn't there is no error.
      await rm(join(this.dependencies.root, 'downloads'), { recursive: true, force: true })
      return { phase: 'missing', downloaded: 0, message: 'Blender 安装包已移除，可按需重新下载。' }
    })
  }

  dispose(): Promise<void> {
    return this.keeper.close()
  }

  private refuseUnlessUsable(): void {
    this.keeper.refuseIfClosed()
    if (!this.keeper.isPublished) throw new DesktopError('BLENDER_UNAVAILABLE', blenderKind.wording.unavailable)
  }

  private async prepare(): Promise<string> {
    const { keeper } = this
    // The full check comes before any request, so an intact installer is reused without asking the
    // service, and a changed one is not.
    const atHand = await this.findVerified()
    if (atHand) {
      keeper.board.publish(downloaded)
      return atHand
    }
    const descriptor = await keeper.fetchDescriptor()
    // Compared with the descriptor just fetched, whose size may differ from that of the one kept
    // before. Having exactly the needed space is enough.
    if ((await freeBytes(this.dependencies.root)) < descriptor.bytes + spareBytes) {
      throw new DesktopError('BLENDER_DISK', '磁盘空间不足，无法下载 Blender 安装包。')
    }
    await keeper.downloader.fetchFile(descriptor, this.pathOf(descriptor), keeper.signal)
    keeper.board.publish({ phase: 'downloaded', message: 'Blender 安装包已下载并校验完成，可打开安装向导。' })
    return this.pathOf(descriptor)
  }

  private async requireCached(): Promise<string> {
    this.refuseUnlessUsable()
    const path = await this.findCached()
    if (!path) throw new DesktopError('BLENDER_REQUIRED', '请先下载 Blender 安装包。')
    return path
  }

  private findCached(): Promise<string | undefined> {
    return this.findInstaller((path, { bytes }) => hasSize(path, bytes))
  }

  private findVerified(): Promise<string | undefined> {
    return this.findInstaller(isExpectedFile)
  }

  private async findInstaller(passes: (path: string, descriptor: BlenderDescriptor) => Promise<boolean>) {
    // Without a descriptor there is no name or size to look for, so the answer is undefined, just
    // as for a file that fails the test.
    const { descriptor } = this.keeper
    return descriptor && (await passes(this.pathOf(descriptor), descriptor)) ? this.pathOf(descriptor) : undefined
  }

  private pathOf(descriptor: BlenderDescriptor): string {
    return join(this.dependencies.root, 'downloads', installerFileName(descriptor))
  }
}
