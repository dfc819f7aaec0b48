/** The runtime that this build of the desktop was made for. */
export const runtimeDescriptor = {
  displayName: 'Virelo Runtime',
  runtimeVersion: '0.1.0-dev.1',
  protocolVersion: 'app-server-v2',
  resourcesDir: 'runtime-resources',
} as const

/** Paths inside the runtime's folder, with forward slashes on every system. */
export function runtimeLayout(platform: NodeJS.Platform) {
  const { resourcesDir } = runtimeDescriptor
  const isWindows = platform === 'win32'
  const program = (path: string) => (isWindows ? `${path}.exe` : path)
  const windowsHelpers = [`${resourcesDir}/virelo-command-runner`, `${resourcesDir}/virelo-sandbox-setup`]
  const entry = program('bin/virelo-runtime')
  const helpers = ['bin/virelo-code-host', 'divur-path/rg', ...(isWindows ? windowsHelpers : [])].map(program)
  return {
    entry,
    requiredFiles: [entry, ...helpers, 'divur-package.json'],
    /** Where they are there at all. */
    executables: isWindows ? [] : [entry, ...helpers, `${resourcesDir}/zsh/bin/zsh`, `${resourcesDir}/bwrap`],
  }
}
