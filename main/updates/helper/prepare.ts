import { constants } from 'node:fs'
import { access, copyFile, mkdir, open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { TrustedKeys } from '../../../common/build.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { extractTar } from '../../../lib/archive/extract-tar.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { forEachConcurrently } from '../../../lib/pure/waiting/for-each-concurrently.ts'
import { verifyReleaseEnvelope } from '../feed/release-envelope.ts'
import { type InstallerFacts, isInstallerIntact } from '../feed/update-release.ts'
import type { InstallPlan } from '../install/install-plan.ts'
import { archiveTopFolder } from './installation.ts'
import type { Transaction } from './transaction.ts'

const archiveRules = { topFolder: archiveTopFolder, limitBytes: 2 ** 33, allowsLinks: true }

/** Does all that is slow or may be refused, while the application still runs and nothing of it is touched. */
export async function prepare(transaction: Transaction, keys: TrustedKeys): Promise<void> {
  const { plan, installation, installerCopy } = transaction
  transaction.requirePhase('created')
  if (!(await installation.canBeReplaced())) {
    throw new DesktopError('MANUAL_INSTALL_REQUIRED', `${plan.target} is not an installation that this user may change`)
  }
  // The download may have been swapped since the application checked it, so what is checked and unpacked is a copy.
  await copyFile(String(plan.installer), installerCopy, constants.COPYFILE_EXCL)
  if (!(await isInstallerIntact(installerCopy, signedInstaller(plan, keys)))) {
    throw new Error('The installer is not the one that was signed')
  }
  await mkdir(installation.staging)
  await extractTar({ path: installerCopy, gzip: true }, installation.staging, archiveRules)
  await access(join(installation.unpacked, 'start'), constants.X_OK)
  await syncTree(installation.unpacked)
  await transaction.removeInstallerCopy()
  await transaction.record({ phase: 'prepared' })
}

export async function cancel(transaction: Transaction): Promise<void> {
  transaction.requirePhase('created', 'prepared')
  await transaction.removeInstallerCopy()
  await transaction.installation.removeStaging()
  await transaction.record({ phase: 'cancelled' })
}

/** The plan isn't signed, so it counts only as far as its envelope says the same. */
function signedInstaller(plan: InstallPlan, keys: TrustedKeys): InstallerFacts {
  const { platform, arch } = process
  const recipient = { platform, arch, keys, channel: String(plan.channel), runningVersion: plan.oldVersion }
  const { version, files } = verifyReleaseEnvelope(plan.envelope, recipient, Date.now())
  const facts = { size: Number(plan.size), sha512: String(plan.sha512) }
  const isListed = files.map(fieldsOf).some(({ size, sha512 }) => size === facts.size && sha512 === facts.sha512)
  if (version !== plan.version || !isListed) throw new Error('The plan differs from the signed release')
  return facts
}

/** After a power cut the link must not lead to files that never reached the disk. */
async function syncTree(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const paths = entries.filter(entry => !entry.isSymbolicLink()).map(entry => join(entry.parentPath, entry.name))
  await forEachConcurrently([...paths, folder], 16, async path => {
    const file = await open(path)
    await file.sync().finally(() => file.close())
  })
}
