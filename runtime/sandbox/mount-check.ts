import { stat } from 'node:fs/promises'
import { withPinnedFolder } from '../../lib/pinned-folder.ts'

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
 * link in between. So the first thing that runs inside confirms that each of these folders is mounted on itself.
 */
export async function afterMountCheck(folders: string[], argv: string[]): Promise<string[]> {
  if (folders.length === 0) return argv
  const expected = await Promise.all(folders.map(async path => [path, asMountPoint(path), await identityOf(path)]))
  return ['/bin/sh', '-c', script, 'sandbox', ...expected.flat(), '--', ...argv]
}

async function identityOf(realPath: string): Promise<string> {
  const { dev, ino } = await withPinnedFolder(realPath, folder => stat(folder.child('.'), { bigint: true }))
  return `${dev}:${ino}`
}

/** As the kernel writes it. */
const asMountPoint = (path: string) =>
  path.replace(/[ \t\n\\]/g, character => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`)
