import { realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { developmentProfile, isEnterpriseEdition, isPackaged } from '../../../common/build.ts'
import { type BuildInfo, type DesktopCore, stopDesktop } from '../../core/index.ts'
import { type UpdateInstallTransaction, usualPatience } from './install-transaction.ts'
import { PosixInstallTransaction } from './posix-install-transaction.ts'

type OpenDependencies = Pick<DesktopCore, 'shell' | 'paths'> & { buildInfo: BuildInfo }

export interface Opened {
  installTransaction: UpdateInstallTransaction
}

export async function openInstallTransaction({ shell, paths, buildInfo }: OpenDependencies): Promise<Opened> {
  const { platform } = shell.app
  const installed = {
    userData: await realpath(paths.userData),
    runningVersion: buildInfo.version,
    patience: usualPatience,
  }
  const helperFolder = join(paths.resources, 'updater')
  const programFolder = dirname(process.execPath)
  if (platform === 'win32') {
    const { WindowsInstallTransaction } = await import('./windows-install-transaction.ts')
    const target = await realpath(programFolder)
    return { installTransaction: new WindowsInstallTransaction({ ...installed, target, helperFolder }) }
  }
  // A bundle has its executable in `Contents/MacOS`; a Linux installation has its code in `versions/<version>/out/main`.
  const isMac = platform === 'darwin'
  const target = await realpath(isMac ? join(programFolder, '../..') : join(paths.code, '../../../..'))
  const helperSource = join(helperFolder, isMac ? 'vrd-update-helper' : 'vrd-update-helper.cjs')
  return { installTransaction: new PosixInstallTransaction({ ...installed, platform, target, helperSource }) }
}

/** The helper that takes over an interrupted installation starts the right version itself. */
export async function recoverInstallation(core: DesktopCore & Opened): Promise<void> {
  if (isEnterpriseEdition || !isPackaged || !(await core.installTransaction.recover(process.argv.slice(2)))) return
  await stopDesktop(core)
  core.shell.app.quit()
}

/** Comes before the local data is opened: the old version, should it come back, must find that as it left it. */
export async function acknowledgeUpdate(dependencies: Pick<DesktopCore, 'state'> & Opened & { pageIsUp: boolean }) {
  if (isEnterpriseEdition || developmentProfile) return
  const { state, pageIsUp, installTransaction } = dependencies
  await installTransaction.acknowledge(process.argv.slice(2), state.runtimeStatus.verified && pageIsUp)
}
