/*
 * Manages the files of one build below the component's root: the downloaded archive, the installed
 * folder and the mark ready.json that tells a finished installation from a partial one. An install
 * unpacks into a staging folder, checks the program's digest and health there, writes the mark and
 * then swaps the folder into place by renaming. Validation trusts the mark only if it names the
 * same digests as the descriptor and the entry program still matches. Removal deletes the mark
 * before the rest.
 */
import { lstat, mkdir, mkdtemp, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { UnsafeArchiveError } from '../../../lib/archive/archive-listing.ts'
import { extractTar } from '../../../lib/archive/extract-tar.ts'
import { digestFile } from '../../../lib/files/digest-file.ts'
import { readFileBounded } from '../../../lib/files/read-bounded.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { isExpectedFile } from '../disk.ts'
import { installationFolderOf, type OfficeComponentDescriptor, officeLayout } from './office-descriptor.ts'
import { checkOfficeHealth } from './office-health.ts'

const readyLimitBytes = 8192
const wholly = { recursive: true, force: true }

/** The files of one build of the Office component. Whoever changes them holds the component's lock. */
export class OfficeInstallation {
  readonly archive: string
  readonly program: string
  private readonly folder: string

  constructor(
    private readonly root: string,
    readonly descriptor: OfficeComponentDescriptor,
  ) {
    this.archive = join(root, 'downloads', `${descriptor.sha256}.tar.gz`)
    // The folder's name contains the archive's digest, so a new descriptor with another archive
    // leads to another folder and leaves this one untouched.
    this.folder = join(root, installationFolderOf(descriptor))
    this.program = join(this.folder, descriptor.executable)
  }

  hasArchive(): Promise<boolean> {
    return isExpectedFile(this.archive, this.descriptor)
  }

  hasProgram(): Promise<boolean> {
    return lstat(this.program).then(
      found => found.isFile(),
      () => false,
    )
  }

  /** Looks only at the mark of a finished installation and at the entry program, so that a start stays quick. */
  async isValid(): Promise<boolean> {
    const { sha256, executableSha256 } = this.descriptor
    try {
      const ready = fieldsOf(parseJson(String(await readFileBounded(join(this.folder, 'ready.json'), readyLimitBytes))))
      if (ready.sha256 !== sha256 || ready.executableSha256 !== executableSha256) return false
      // Links are resolved on both sides, because a program that is a link could otherwise lead
      // out of the installation and still look as if it lay inside.
      const [folder, program] = await Promise.all([realpath(this.folder), realpath(this.program)])
      if (!isInside(folder, program) || !(await this.hasProgram())) return false
      return (await digestFile(program)).sha256 === executableSha256
    } catch {
      // A missing folder, an unreadable mark and a mark over its size limit all mean "not
      // installed" here, so the caller can install anew instead of failing.
      return false
    }
  }

  /** Unpacks and tries the archive aside. What is installed is replaced only after every check has passed. */
  async install(signal: AbortSignal): Promise<void> {
    const { descriptor } = this
    const { sha256, executable, executableSha256 } = descriptor
    await mkdir(join(this.root, 'staging'), { recursive: true, mode: 0o700 })
    // Staging lies under the same root as the final folder, because a rename can't move a folder
    // to another file system.
    const staged = await mkdtemp(join(this.root, 'staging/install-'))
    try {
      await extractOfficeArchive(this.archive, staged, descriptor, signal)
      // A program that the archive lacks gives undefined, which differs from the expected digest
      // and so ends in the same error as a wrong one.
      if ((await unlessMissing(digestFile(join(staged, executable))))?.sha256 !== executableSha256) {
        throw new DesktopError('OFFICE_CHECKSUM', 'Office 组件入口校验失败。')
      }
      await checkOfficeHealth(descriptor, staged, signal)
      // The last point at which an abort stops the install. The signal isn't consulted from here
      // on, so the swap isn't broken off halfway.
      signal.throwIfAborted()
      const ready = { sha256, executableSha256, at: new Date().toISOString() }
      await writeFile(join(staged, 'manifest.json'), JSON.stringify(descriptor), { mode: 0o600 })
      await writeFile(join(staged, 'ready.json'), JSON.stringify(ready), { mode: 0o600 })
      await this.replaceBy(staged)
    } finally {
      // After a successful swap the staged path no longer exists, and force makes this a no-op.
      // After a failure it clears away the unpacked files.
      await rm(staged, wholly)
    }
  }

  async remove(): Promise<void> {
    // The mark goes first: what an interrupted removal leaves must not pass for an installation.
    const paths = [join(this.folder, 'ready.json'), this.folder, this.archive, `${this.archive}.partial`]
    for (const path of paths) await rm(path, wholly)
  }

  private async replaceBy(staged: string): Promise<void> {
    const damaged = `${this.folder}.damaged-${newId()}`
    await mkdir(dirname(this.folder), { recursive: true, mode: 0o700 })
    // The old folder is moved aside first, since a rename can't replace a folder that has files in
    // it. On a first install there is none, and that is no error.
    await unlessMissing(rename(this.folder, damaged))
    try {
      await rename(staged, this.folder)
    } catch (error) {
      // Puts the old folder back if the new one couldn't take its place. Without an earlier
      // installation there is nothing to restore, and the first error is still the one thrown.
      await unlessMissing(rename(damaged, this.folder))
      throw error
    }
    // The new installation stands, and what is left of the old one only takes space.
    await rm(damaged, wholly).catch(() => {})
  }
}

async function extractOfficeArchive(
  path: string,
  destination: string,
  { platform, installedBytes }: OfficeComponentDescriptor,
  signal: AbortSignal,
): Promise<void> {
  const { topFolder } = officeLayout({ platform })
  // The size promised by the descriptor is also the limit for unpacking, so a build that unpacks
  // to more than installedBytes is refused.
  const rules = { topFolder, limitBytes: installedBytes, allowsLinks: platform !== 'win32' }
  await extractTar({ path, gzip: true }, destination, rules, signal).catch(cause => {
    // Other errors, such as an abort or a full disk, pass unchanged, so they aren't reported as a
    // malformed archive.
    if (!(cause instanceof UnsafeArchiveError)) throw cause
    throw new DesktopError('OFFICE_ARCHIVE', 'Office 组件归档结构无效，请重新获取组件。', undefined, { cause })
  })
}
