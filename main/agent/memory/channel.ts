/*
 * Serves the settings' requests about long-term memory over one channel. Without a payload the
 * answer is the current status; with one, only a reset is accepted. A reset passes the account
 * revision check, then the user's confirmation, then a second look at the account, before the
 * memory control gets the untouched request and validates it again.
 */
import { standardError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { Dialogs } from '../../../shell/index.ts'
import type { AccountClient } from '../../account/index.ts'
import type { DesktopCore } from '../../core/index.ts'
import { type MemoryControl, staleMemoryReset } from './memory-control.ts'

interface ChannelDependencies extends Pick<DesktopCore, 'registerHandler' | 'shell'> {
  account: AccountClient
  sessionManager: { memory: MemoryControl }
}

export function registerMemoryChannel({ registerHandler, shell, account, sessionManager }: ChannelDependencies): void {
  registerHandler('vrd:memory', async request => {
    await account.requireLocalSession({ allowCached: true })
    if (request === undefined) return sessionManager.memory.status()
    const { operation, accountRevision } = fieldsOf(request)
    if (operation !== 'reset' || accountRevision !== account.state().revision) throw staleMemoryReset()

    // The dialog may stay open while the account changes, so the revision is captured before it
    // and compared after it.
    const sameAccount = new Fence(() => [account.state().revision], 'ACCOUNT_CHANGED', '账号已变更。')
    if (!(await confirmReset(shell.dialogs))) throw standardError('CANCELLED')
    sameAccount.check()
    return sessionManager.memory.reset(request)
  })
}

async function confirmReset(dialogs: Dialogs): Promise<boolean> {
  const button = await dialogs.showMessageBox({
    type: 'question',
    title: '清空长期记忆',
    message: '清空已保存的长期记忆？',
    detail: '项目文件和聊天记录会保留。旧会话不会重新生成记忆；当前聊天已经使用的内容仍留在聊天历史中。',
    buttons: ['取消', '清空记忆'],
    defaultId: 0,
    cancelId: 0,
  })
  return button === 1
}
