/*
 * Keeps the user's choice of update channel in a small JSON file, together with the version that
 * was running when it was made. Reading turns that pair into a channel and a flag for a switch
 * still under way, and falls back to the packaged channel when the file gives no usable choice.
 */
import { readFile } from 'node:fs/promises'
import { packagedChannel } from '../../../common/build.ts'
import type { PublicChannel, UpdateChannel } from '../../../common/updates/index.ts'
import { writeAtomic } from '../../../lib/files/write-atomic.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { hasErrorCode } from '../../../lib/system-error.ts'

export interface ChannelPreference {
  channel: UpdateChannel
  switching: boolean
}

export const isPublicChannel = (value: unknown): value is PublicChannel => value === 'stable' || value === 'latest'

/** A switch stays pending until another version runs than the one in which it was chosen. */
export async function readUpdateChannelPreference(
  path: string,
  runningVersion: string,
  packaged = packagedChannel,
): Promise<ChannelPreference> {
  // Returned before the file is read, so a stored public choice can't take an internal build off
  // its channel.
  if (packaged === 'internal') return { channel: packaged, switching: false }
  try {
    const { channel, fromVersion } = fieldsOf(JSON.parse(await readFile(path, 'utf8')))
    if (!isPublicChannel(channel)) throw new Error('Not a public channel')
    // Chosen in 1.0.0, the switch is pending while 1.0.0 runs and over once 2.0.0 does; the
    // channel stays.
    return { channel, switching: fromVersion === runningVersion }
  } catch (error) {
    // No file just means that nothing was chosen yet, so that case stays silent.
    if (!hasErrorCode(error, 'ENOENT')) console.warn('Update preference is unavailable; using the packaged default.')
    return { channel: packaged === 'beta' ? 'stable' : packaged, switching: false }
  }
}

export function writeUpdateChannelPreference(path: string, channel: PublicChannel, fromVersion: string): Promise<void> {
  return writeAtomic(path, `${JSON.stringify({ schema: 1, channel, fromVersion })}\n`)
}
