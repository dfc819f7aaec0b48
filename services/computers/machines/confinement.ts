import { existsSync, lstatSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'

/** The folders of the two programs that a computer runs. */
export interface Programs {
  host: string
  runtime: string
}

interface Folders extends Programs {
  disk: string
  /** Holds the socket that is its only way out. */
  link: string
}

const hostScript = 'main.cjs'
const findBubblewrap = () => ['/usr/bin/bwrap', '/bin/bwrap', '/usr/local/bin/bwrap'].find(existsSync)

/**
 * Under root a computer runs as this user, who must own its disk and its socket. As root it could write to parts of
 * `/proc/sys`, and the runtime's own sandbox couldn't start.
 */
export const unprivilegedId = process.getuid?.() === 0 ? 65_534 : undefined

export function canConfine({ host, runtime }: Programs): boolean {
  return findBubblewrap() !== undefined && existsSync(join(host, hostScript)) && existsSync(runtime)
}

/** The command line of a computer: the system's programs, its own disk, no network, and an end with its parent. */
export function confinedHost(folders: Folders): [program: string, ...args: string[]] {
  const bubblewrap = findBubblewrap() ?? 'bwrap'
  const walls = [
    ...['--unshare-all', '--unshare-user', '--die-with-parent', '--new-session', '--cap-drop', 'ALL'],
    ...['--dev', '/dev', '--proc', '/proc', '--hostname', 'computer', '--chdir', '/computer', '--clearenv'],
    ...['--setenv', 'PATH', '/usr/local/bin:/usr/bin:/bin', '--setenv', 'HOME', '/computer'],
    ...['--', process.execPath, `/opt/virelo/host/${hostScript}`],
  ]
  if (unprivilegedId === undefined) return [bubblewrap, ...layout(folders), ...walls]
  // Root lays out the files, which nobody else could reach, and gives up being root before the walls are made.
  // That first stage needs a process namespace too, or the computer would outlive killed services.
  return [
    ...([bubblewrap, ...layout(folders)] as const),
    ...['--die-with-parent', '--unshare-pid', '--bind', '/proc', '/proc', '--dev', '/dev', '--'],
    ...['/usr/bin/unshare', '--mount', '--mount-proc'],
    ...['/usr/bin/setpriv', `--reuid=${unprivilegedId}`, `--regid=${unprivilegedId}`, '--clear-groups'],
    ...[bubblewrap, '--bind', '/', '/', ...walls],
  ]
}

function layout({ host, runtime, disk, link }: Folders): string[] {
  const node = process.execPath
  return [
    ['--tmpfs', '/tmp', '--chmod', '1777', '/tmp'],
    ...['/usr', '/bin', '/sbin', '/lib', '/lib64'].filter(existsSync).map(systemFolder),
    // Folders that bubblewrap makes on the way to a mount would be closed to all but their maker.
    ...['/etc', '/opt', '/opt/virelo', '/run', ...foldersAbove(node)].map(path => ['--dir', path]),
    ...['alternatives', 'ld.so.cache', 'fonts', 'localtime'].map(name => [
      '--ro-bind-try',
      `/etc/${name}`,
      `/etc/${name}`,
    ]),
    // The runtime's launcher names this very Node.
    ['--ro-bind', node, node],
    ['--ro-bind', host, '/opt/virelo/host', '--ro-bind', runtime, '/opt/virelo/runtime'],
    ['--bind', disk, '/computer', '--ro-bind', link, '/run/services'],
  ].flat()
}

function systemFolder(path: string): string[] {
  return lstatSync(path).isSymbolicLink() ? ['--symlink', readlinkSync(path), path] : ['--ro-bind', path, path]
}

function foldersAbove(path: string): string[] {
  const names = path.split('/').slice(1, -1)
  return names.map((_, index) => `/${names.slice(0, index + 1).join('/')}`)
}
