import { lstat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { FolderMovedError, withPinnedFolder } from '../../lib/files/pinned-folder.ts'

/** Each program that it starts holds up the command, so one looks at all the paths. */
function scriptFor(count: number): string {
  const parameters = (first: number) => Array.from({ length: count }, (_, index) => `"\${${first + index}}"`).join(' ')
  // `command -p` doesn't look in PATH, which may name a folder that a sandboxed command can write to.
  return `
points=' '
while read -r _ _ _ _ point _; do points="$points$point "; done < /proc/self/mountinfo
found=$(command -p stat -c %d:%i -- ${parameters(2)})
for point in ${parameters(2 + count)}; do
  case $points in *" $point "*) ;; *) found= ;; esac
done
[ "$found" = "$1" ] || { echo 'A folder was moved or replaced by a link. Nothing was run.' >&2; exit 126; }
shift ${1 + 2 * count}
exec "$@"`
}

/**
 * Bubblewrap mounts by name, a moment after the name was checked, and a command of another thread may swap it for a
 * link in between. So the first thing that runs inside confirms that each of these paths is mounted on itself.
 */
export async function afterMountCheck(paths: string[], argv: string[]): Promise<string[]> {
  if (paths.length === 0) return argv
  const identities = await Promise.all(paths.map(identityOf))
  const expected = [identities.join('\n'), ...paths, ...paths.map(asMountPoint)]
  return ['/bin/sh', '-c', scriptFor(paths.length), 'sandbox', ...expected, ...argv]
}

async function identityOf(realPath: string): Promise<string> {
  // The root of the file system has no name in a folder.
  const name = basename(realPath) || '.'
  const status = await withPinnedFolder(dirname(realPath), folder => lstat(folder.child(name), { bigint: true }))
  if (status.isSymbolicLink()) throw new FolderMovedError(realPath)
  return `${status.dev}:${status.ino}`
}

/** As the kernel writes it. */
const asMountPoint = (path: string) =>
  path.replace(/[ \t\n\\]/g, character => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`)
