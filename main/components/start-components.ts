/*
 * Builds the office and Blender components below the user data folder and initializes them. Only
 * then does it list them as running work, hook their disposal into the shutdown and open their
 * channels. The caller gets both components and a conversion function bound to the account.
 */
import { join } from 'node:path'
import { isBusyPhase } from '../../common/components/index.ts'
import { Fence } from '../../common/fence.ts'
import type { AccountClient } from '../account/index.ts'
import { BlenderInstaller } from './blender/blender-installer.ts'
import { registerComponentChannels } from './component-channels.ts'
import { OfficeComponent } from './office/office-component.ts'
import { OfficeConverter } from './office/office-converter.ts'
import { type StartDependencies, trustOf } from './start-dependencies.ts'

export async function startComponents(dependencies: StartDependencies) {
  const { shell, paths, account, shutdown, runningWork } = dependencies
  const trust = trustOf(dependencies)
  const officeRoot = join(paths.userData, 'components/office-preview')
  const officeComponent = new OfficeComponent({ root: officeRoot, trust })
  const blenderInstaller = new BlenderInstaller({
    root: join(paths.userData, 'components/blender'),
    trust,
    openFile: path => shell.system.openPath(path),
    revealFile: path => shell.system.showInFolder(path),
  })
  // Both initialize side by side. If either rejects, the start ends here, before any channel is
  // registered.
  await Promise.all([officeComponent.initialize(), blenderInstaller.initialize()])
  // The state is read at each call, not captured now. Office also counts as busy while `active` is
  // set, whatever its phase.
  runningWork.add('office', () => isBusyPhase(officeComponent.state) || Boolean(officeComponent.state.active))
  runningWork.add('blender', () => isBusyPhase(blenderInstaller.state))
  shutdown.add('office-component', () => officeComponent.dispose())
  shutdown.add('blender-installer', () => blenderInstaller.dispose())
  registerComponentChannels({ ...dependencies, officeComponent, blenderInstaller })

  const converter = new OfficeConverter({
    folder: join(officeRoot, 'conversion'),
    acquire: () => officeComponent.acquire(),
  })
  // Each conversion gets a check of its own, so that it is measured against the account it began
  // with.
  const convertOfficeForAccount = (name: string, bytes: Uint8Array): Promise<Uint8Array> =>
    converter.convert(name, bytes, accountCheck(account))
  return { officeComponent, blenderInstaller, convertOfficeForAccount }
}

/**
 * Pairs the state's revision with the account key, so that a change of either one tells two
 * sessions apart.
 */
function accountCheck(account: AccountClient): () => void {
  // Without an account each reading gives a new mark, so the fence never holds.
  const readMarks = () => [account.state().revision, account.findAccountKey() || Symbol('signed out')]
  const fence = new Fence(readMarks, 'SESSION_CHANGED', '账户已变更，请重新打开文件。')
  return () => fence.check()
}
