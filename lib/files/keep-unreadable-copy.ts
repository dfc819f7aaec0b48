import { link, rename } from 'node:fs/promises'
import { newId } from '../pure/clock.ts'
import { unlessMissing } from '../system-error.ts'

/** A name beside the path. It must not end like a sealed file, or the next start would try to open the copy. */
export const unreadableCopyPath = (path: string): string => `${path}.${newId()}.unreadable`

/**
 * Keeps a file that is about to be replaced although it couldn't be read. The file stays where it is, so that a crash
 * before its replacement doesn't make it look as if nothing had ever been stored.
 */
export async function keepUnreadableCopy(path: string): Promise<void> {
  const copy = unreadableCopyPath(path)
  // A link needs neither room nor the right to read. What can't be linked, such as a folder, is moved.
  await unlessMissing(link(path, copy).catch(() => rename(path, copy)))
}
