import { lstat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { FolderMovedError, withPinnedFolder } from '../../lib/files/pinned-folder.ts'

// `command -p` doesn't look in PATH, which may name a folder that a sandboxed command can write to.
const script = `
points=" $(command -p cut -d ' ' -f 5 /proc/self/mountinfo | command -p tr '\\n' ' ')"
while [ "$1" != -- ]; do
  case $points in *" $2 "*) found=$(command -p stat -c %d:%i -- "$1") ;; *) found= ;; esac
  [ "$found" = "$3" ] || { printf '%s was moved or replaced by a link. Nothing was run.\\n' "$1" >&2; exit 126; }
  shift 3
done
shift
exec "$@"`

/**
 * Bubblewrap mounts by name, a moment after the name was checked, and a command of another thread may swap it for a
 * link in between. So the first thing that runs inside confirms that each of these paths is mounted on itself.
 */
export async function afterMountCheck(paths: string[], argv: string[]): Promise<string[]> {
  if (paths.length === 0) return argv
  const expected = await Promise.all(paths.map(async path => [path, asMountPoint(path), await identityOf(path)]))
  return ['/bin/sh', '-c', script, 'sandbox', ...expected.flat(), '--', ...argv]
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
