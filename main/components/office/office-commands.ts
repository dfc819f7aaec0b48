import { posix } from 'node:path'

export type Command = [program: string, args: string[]]

interface Conversion {
  program: string
  /** The conversion's own folder, the only one that it may write to. */
  folder: string
  profileUrl: string
  document: string
  /** Where the converter would misread the document by itself. */
  importFilter?: string
}

const offlineProfile = '(version 1)(allow default)(deny network-outbound (remote ip))(deny network-inbound (local ip))'
const systemFolders = ['/usr', '/etc', '/bin', '/lib', '/lib64', '/var/cache/fontconfig']

/** A document can make the converter fetch addresses and read files, so it is confined where the system allows. */
export function conversionCommand(platform: string, conversion: Conversion): Command {
  const { program, folder, profileUrl, document, importFilter } = conversion
  const args = [
    ...[`-env:UserInstallation=${profileUrl}`, '--headless', '--norestore', '--nodefault', '--nolockcheck'],
    ...(importFilter ? [`--infilter=${importFilter}`] : []),
    ...['--convert-to', 'pdf', '--outdir', folder, document],
  ]
  if (platform === 'darwin') return ['/usr/bin/sandbox-exec', ['-p', offlineProfile, program, ...args]]
  if (platform !== 'linux') return [program, args]
  const installation = posix.dirname(posix.dirname(program))
  const confinement = [
    ...['--unshare-all', '--die-with-parent', '--cap-drop', 'ALL'],
    ...['--dev', '/dev', '--proc', '/proc', '--tmpfs', '/tmp'],
    ...[...systemFolders, installation].flatMap(path => ['--ro-bind-try', path, path]),
    ...['--bind', folder, folder, '--chdir', folder],
  ]
  return ['/usr/bin/bwrap', [...confinement, '--', program, ...args]]
}

export function versionCommand(platform: string, program: string): Command {
  return [program, platform === 'win32' ? ['--headless', '--version'] : ['--version']]
}

export function signatureCommand(platform: string, folder: string): Command | undefined {
  if (platform !== 'darwin') return undefined
  return ['/usr/bin/codesign', ['--verify', '--deep', '--strict', posix.join(folder, 'LibreOffice.app')]]
}
