import { realpath } from 'node:fs/promises'
import { type ServiceEnvironment, updateHost } from '../../../common/build.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { downloadPageUrl } from '../../../common/updates/index.ts'
import { isTextBetween } from '../../../lib/pure/records.ts'
import type { FileFilter, OpenDialogOptions, Shell } from '../../../shell/index.ts'
import type { RegisterHandler } from '../bridge/channel-types.ts'
import type { BuildInfo } from '../build-info.ts'
import type { DesktopCore } from '../desktop-core.ts'
import { externalLink } from './links.ts'

// The channels that hand something to the operating system, or ask the user for a path.

interface SystemChannelDependencies {
  registerHandler: RegisterHandler
  shell: Pick<Shell, 'app' | 'dialogs' | 'clipboard' | 'system'>
  account: {
    requireSession(): Promise<void>
    requireLocalSession(check?: { allowCached?: boolean }): Promise<void>
  }
}

interface LinkChannelDependencies extends SystemChannelDependencies, Pick<DesktopCore, 'state'> {
  service: Pick<ServiceEnvironment, 'origin'>
  buildInfo: Pick<BuildInfo, 'channel'>
}

interface ProjectPathDependencies extends SystemChannelDependencies {
  qaWorkspaceGuard?: { root(): Promise<string>; check(path: string): Promise<void> }
}

const maxCopiedCharacters = 1_048_576
const announcedFeatures = ['workspace', 'library', 'literature', 'collaboration', 'sandbox']

export function registerClipboardChannel({ registerHandler, shell }: SystemChannelDependencies): void {
  registerHandler('vrd:copy-text', async text => {
    if (!isTextBetween(text, 0, maxCopiedCharacters)) throw invalidInput('复制内容无效或过长。')
    await shell.clipboard.writeText(text)
    return null
  })
}

export function registerMcpPathChannels(dependencies: SystemChannelDependencies): void {
  const { registerHandler, shell } = dependencies
  registerHandler('vrd:mcp-choose-python', () =>
    choosePath(dependencies, {
      kind: 'file',
      title: '选择 Python 可执行文件',
      filters: pythonFilters(shell.app.platform),
    }),
  )
  registerHandler('vrd:mcp-choose-repository', () =>
    choosePath(dependencies, { kind: 'folder', title: '选择本地 MCP 仓库' }),
  )
}

/** Returns the folders that the user has chosen in this run: no other may become a project, whatever a page says. */
export function registerProjectPathChannels(dependencies: ProjectPathDependencies): {
  chosenProjectFolders: ReadonlySet<string>
} {
  const { qaWorkspaceGuard } = dependencies
  const chosenFolders = new Set<string>()
  dependencies.registerHandler('vrd:choose-project-directory', async () => {
    const defaultPath = await qaWorkspaceGuard?.root()
    const path = await choosePath(
      dependencies,
      { kind: 'folder', title: '选择项目本地目录', defaultPath },
      { allowCached: false },
    )
    if (path === null) return null
    const folder = await realpath(path)
    await qaWorkspaceGuard?.check(folder)
    chosenFolders.add(folder)
    return folder
  })
  dependencies.registerHandler('vrd:choose-local-file', () =>
    choosePath(dependencies, { kind: 'file', title: '选择本地文件' }),
  )
  return { chosenProjectFolders: chosenFolders }
}

export function registerLinkChannels(dependencies: LinkChannelDependencies): void {
  const { registerHandler, shell, account, state, service, buildInfo } = dependencies
  const downloadPage = () => downloadPageUrl(updateHost ?? service.origin, state.update.channel ?? buildInfo.channel)
  async function open(url: string) {
    await shell.system.openExternal(url)
    return null
  }
  registerHandler('vrd:open-external-link', text => open(externalLink(text)))
  registerHandler('vrd:open-download-page', () => open(downloadPage()))
  registerHandler('vrd:access-feature', async feature => {
    if (!announcedFeatures.some(announced => announced === feature)) throw invalidInput('无效的功能入口。')
    await account.requireSession()
    throw new DesktopError('NOT_IMPLEMENTED', '此功能将在后续里程碑开放。当前可体验账户、版本更新与运行时检查。')
  })
}

async function choosePath(
  { shell, account }: SystemChannelDependencies,
  dialog: OpenDialogOptions,
  check = { allowCached: true },
) {
  await account.requireLocalSession(check)
  const [path] = await shell.dialogs.showOpenDialog(dialog)
  return path ?? null
}

function pythonFilters(platform: NodeJS.Platform): FileFilter[] {
  const programs =
    platform === 'win32'
      ? { name: 'Python / Windows 可执行文件', extensions: ['exe', 'cmd', 'bat', 'py'] }
      : { name: 'Python 可执行文件', extensions: ['*'] }
  return [programs, { name: '所有文件', extensions: ['*'] }]
}
