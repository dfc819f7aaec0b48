import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { type AppVariant, appDisplayName } from './app-identity.ts'

export interface AppPaths {
  userData: string
  /** The main process's code, with `build-info.json`, the workers and the bridge scripts. */
  code: string
  /** The window's pages. */
  renderer: string
  /** What ships beside the program: the runtime, the legal texts. */
  resources: string
}

export interface Launch {
  codeFolder: string
  /** Where the system keeps the data of the user's applications. */
  appData: string
  args: string[]
  env: NodeJS.ProcessEnv
}

export function locateAppPaths(variant: AppVariant, launch: Launch): AppPaths {
  const code = launch.codeFolder
  return {
    userData: resolve(chooseUserData(variant, launch)),
    code,
    renderer: join(code, '../renderer'),
    resources: join(code, '../../resources'),
  }
}

function chooseUserData(variant: AppVariant, { appData, args, env }: Launch): string {
  if (!variant.packaged && !variant.development && env.VRD_TEST_USER_DATA) return env.VRD_TEST_USER_DATA
  const switched = parseArgs({ args, strict: false, options: { 'user-data-dir': { type: 'string' } } }).values
  const chosen = switched['user-data-dir']
  const maySwitch = variant.development || (variant.edition === 'enterprise' && !variant.qa)
  if (maySwitch && typeof chosen === 'string') return chosen
  // A test build has a name of its own, but the data of its edition.
  return join(appData, appDisplayName({ ...variant, test: false }))
}
