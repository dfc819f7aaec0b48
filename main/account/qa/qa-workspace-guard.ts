import { lstat, mkdir, realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { isInside } from '../../../lib/files/walk-inside.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

interface QaWorkspaceGuardDependencies {
  /** Each account's folder lies in it. */
  baseFolder: string
  /** Fails when nobody is signed in. */
  accountKey(): string
}

/** Keeps the projects of a QA build in a folder of the account's own, away from the tester's real files. */
export class QaWorkspaceGuard {
  constructor(private readonly dependencies: QaWorkspaceGuardDependencies) {}

  /** The account's folder, which is made if it is missing. */
  readonly root = async (): Promise<string> => {
    const accountKey = this.dependencies.accountKey()
    if (!/^[0-9a-f]{64}$/.test(accountKey)) throw new DesktopError('QA_WORKSPACE_OWNER_INVALID', '请先加入本轮测试。')
    const base = resolve(this.dependencies.baseFolder)
    const folder = join(base, accountKey)
    await makeRealFolder(base)
    await makeRealFolder(folder)
    this.requireSameAccount(accountKey)
    return folder
  }

  /** Fails unless the folder really lies in the account's, whatever links lead to it. */
  readonly check = async (path: string): Promise<void> => {
    const accountKey = this.dependencies.accountKey()
    const root = await this.root()
    const folder = await realpath(path)
    this.requireSameAccount(accountKey)
    if (!isInside(root, folder)) {
      throw new DesktopError('QA_WORKSPACE_REQUIRED', '请在当前 QA 账号的测试目录内创建或选择项目。')
    }
  }

  private requireSameAccount(accountKey: string): void {
    if (this.dependencies.accountKey() !== accountKey) throw new DesktopError('ACCOUNT_CHANGED', '测试账号已切换。')
  }
}

async function makeRealFolder(path: string): Promise<void> {
  const isLink = (await unlessMissing(lstat(path)))?.isSymbolicLink()
  if (!isLink) await mkdir(path, { recursive: true, mode: 0o700 })
  if (isLink || (await realpath(path)) !== path) {
    throw new DesktopError('QA_WORKSPACE_SYMLINK', 'QA 项目目录不能重定向到其他位置。')
  }
}
