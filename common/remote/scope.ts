import { DesktopError } from '../errors/index.ts'

/** `legacy-workspace`: one folder is open. */
export type GrantScope = 'legacy-workspace' | 'account-projects'

/** What one host opens to its remote clients. */
export interface RemoteScope {
  node_id: string
  /** The host's secret towards the relay, and the key of its directory references. */
  host_token: string
  /** A real path. Empty when all projects were opened and no folder ever was. */
  workspace: string
  /** Absent means `legacy-workspace`. */
  scope?: GrantScope
  /** Bounds the browsing of folders, and is its home. */
  directory_root?: string
  relay_url?: string
  /** The host is a cloud computer. */
  cloud?: boolean
  /** Only for the message of a plan's run. */
  plan?: boolean
}

/** The part of `node:path` that the rules use, so that each system's can be given on any other. */
export interface PathRules {
  sep: string
  isAbsolute(path: string): boolean
  join(...paths: string[]): string
  normalize(path: string): string
}

export const opensAllProjects = ({ scope }: Pick<RemoteScope, 'scope'>): boolean => scope === 'account-projects'

/** A person's own computer with all projects open: its home is theirs, and they may type a path. */
export const takesTypedPaths = (scope: RemoteScope): boolean => opensAllProjects(scope) && !scope.cloud

/** The folder that no browsing leaves. There is none where the whole computer may be browsed. */
export function browsingBound(scope: RemoteScope): string | undefined {
  return scope.directory_root || (takesTypedPaths(scope) ? undefined : scope.workspace)
}

export const directoryError = (message: string) => new DesktopError('REMOTE_DIRECTORY', message)

export function expandRemoteDirectoryPath(typed: unknown, home: string, rules: PathRules): string {
  if (typeof typed !== 'string' || !typed || typed.length > 1024 || hasControlCharacter(typed)) {
    throw directoryError('请输入有效的电脑文件夹路径。')
  }
  const isFromHome = typed === '~' || typed.startsWith('~/') || typed.startsWith(`~${rules.sep}`)
  const path = isFromHome ? rules.join(home, typed.slice(2)) : typed
  if (!rules.isAbsolute(path)) throw directoryError('请输入电脑上的完整路径，或使用 ~ 表示主目录。')
  return rules.normalize(path)
}

export const hasControlCharacter = (text: string): boolean => [...text].some(it => it < ' ' || it === '\x7f')
