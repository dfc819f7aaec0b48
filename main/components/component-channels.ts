/*
 * Connects the window's requests about the Office component and Blender's installer to the two
 * objects that do the work. A request names an action. `handlerFor` answers a status query at
 * once, and otherwise looks the action up in that component's table, asks for a local session and
 * runs it. Both tables start from `usualActions`, and Blender's adds two of its own.
 */
import type { ComponentStatus } from '../../common/components/index.ts'
import { invalidInput } from '../../common/errors/index.ts'
import { Fence } from '../../common/fence.ts'
import { lookUp } from '../../lib/pure/records.ts'
import type { BlenderInstaller } from './blender/blender-installer.ts'
import type { OfficeComponent } from './office/office-component.ts'
import type { StartDependencies } from './start-dependencies.ts'

interface ChannelDependencies extends Pick<StartDependencies, 'shell' | 'account' | 'registerHandler'> {
  officeComponent: OfficeComponent
  blenderInstaller: BlenderInstaller
}

type Component = OfficeComponent | BlenderInstaller
type Actions = Record<string, () => ComponentStatus | Promise<ComponentStatus>>

const officeRemoval = {
  message: '移除 Office 预览组件？',
  detail: '该组件由这台电脑上的 VRD 账号共用。原文件不会删除，下次预览时会重新下载。',
}
const blenderRemoval = {
  message: '移除已下载的 Blender 安装包？',
  detail: '仅删除这台电脑上的安装包缓存，已经安装的 Blender 不受影响。',
}

export function registerComponentChannels(dependencies: ChannelDependencies): void {
  const { shell, account, registerHandler, officeComponent: office, blenderInstaller: blender } = dependencies

  // `retry` is the same function as `install`: both call `prepare` and return the state of that
  // moment, without waiting for the download.
  function usualActions(component: Component, prepare: () => Promise<unknown>, removal: typeof officeRemoval): Actions {
    const install = () => {
      // The outcome arrives as a push.
      prepare().catch(() => {})
      return component.state
    }
    const remove = async () => {
      // The dialog can stay open for long. If the account's revision has changed by the time it
      // closes, the check below throws and nothing is removed.
      const fence = new Fence(() => [account.state().revision])
      const pressed = await shell.dialogs.showMessageBox({ type: 'warning', ...removal, buttons: ['取消', '移除'] })
      // The answer is an index into `buttons`: 0 cancels and 1 removes.
      if (pressed !== 1) return component.state
      fence.check()
      return component.manage('remove')
    }
    return { install, retry: install, verify: () => component.manage('verify'), remove }
  }

  // The status needs no session, so it can be shown before anyone has signed in. An unknown action
  // is refused before the session is asked for.
  const handlerFor = (component: Component, actions: Actions) => async (action: unknown) => {
    if (action === 'status') return component.state
    const act = lookUp(actions, action)
    if (!act) throw invalidInput('无效的组件操作。')
    // The edition without accounts has previews, too.
    await account.requireLocalSession({ allowCached: true })
    return act()
  }

  const officeActions = usualActions(office, () => office.ensureReady(), officeRemoval)
  const blenderActions = {
    ...usualActions(blender, () => blender.ensureDownloaded(), blenderRemoval),
    open: () => blender.open(),
    reveal: () => blender.reveal(),
  }
  registerHandler('vrd:office-component', handlerFor(office, officeActions))
  registerHandler('vrd:blender', handlerFor(blender, blenderActions))
}
