import { constants, existsSync } from 'node:fs'
import { access, mkdir, readdir, readlink, rename, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { syncDirectory } from '../../../lib/files/sync-directory.ts'
import { isVersion } from '../feed/release-envelope.ts'
import type { InstallPlan } from '../install/install-plan.ts'

/** An archive holds a whole installation, in this folder. */
export const archiveTopFolder = 'virelo-desktop'

const stagingPrefix = '.update-'
const wholly = { recursive: true, force: true }

/** The folder with `versions/` and the link `current`, as one update sees it. The link alone says what is installed. */
export class Installation {
  /** Inside the installation, so that a rename reaches `versions/`. */
  readonly staging: string
  readonly unpacked: string

  constructor(private readonly plan: Pick<InstallPlan, 'target' | 'nonce' | 'version' | 'oldVersion'>) {
    const { target, nonce, version, oldVersion } = plan
    // These become names of folders that get deleted.
    if (!isVersion(version) || !isVersion(oldVersion) || version === oldVersion || !/^[0-9a-f]{64}$/.test(nonce)) {
      throw new Error('The plan is invalid')
    }
    this.staging = join(target, stagingPrefix + nonce.slice(0, 12))
    this.unpacked = join(this.staging, archiveTopFolder, 'versions', version)
  }

  /** Each version has a script of its own that starts it. */
  starterOf(version: string): string {
    return join(this.folderOf(version), 'start')
  }

  async findCurrentVersion(): Promise<string | undefined> {
    const link = await readlink(join(this.plan.target, 'current')).catch(() => '')
    return /^versions\/([^/]+)$/.exec(link)?.[1]
  }

  async canBeReplaced(): Promise<boolean> {
    const { target, oldVersion } = this.plan
    const writable = Promise.all([target, join(target, 'versions')].map(folder => access(folder, constants.W_OK)))
    return (await writable.catch(() => undefined)) !== undefined && (await this.findCurrentVersion()) === oldVersion
  }

  async moveIn(): Promise<void> {
    // On the way back to the previous version, that one still lies there.
    await this.moveOut(this.plan.version)
    await rename(this.unpacked, this.folderOf(this.plan.version))
    await syncDirectory(join(this.plan.target, 'versions'))
  }

  /** The one step that installs the new version. */
  async turnLink(): Promise<void> {
    const link = join(this.staging, 'current')
    await symlink(`versions/${this.plan.version}`, link)
    await rename(link, join(this.plan.target, 'current'))
    await syncDirectory(this.plan.target)
  }

  /** Takes a version away at once. Deleting it takes a while, and is left to `removeStaging`. */
  async moveOut(version: string): Promise<void> {
    if (!existsSync(this.folderOf(version))) return
    await mkdir(this.staging, { recursive: true })
    await rename(this.folderOf(version), join(this.staging, crypto.randomUUID()))
  }

  removeStaging(): Promise<void> {
    return rm(this.staging, wholly)
  }

  /** Leaves the new version and the one before it. What helpers that were killed have left goes too. */
  async prune(): Promise<void> {
    const { target, version, oldVersion } = this.plan
    for (const name of await readdir(join(target, 'versions'))) {
      if (isVersion(name) && name !== version && name !== oldVersion) await this.moveOut(name)
    }
    for (const name of await readdir(target)) {
      if (name.startsWith(stagingPrefix)) await rm(join(target, name), wholly)
    }
  }

  private folderOf(version: string): string {
    return join(this.plan.target, 'versions', version)
  }
}
