/*
 * Gives a test an updater with real services behind it and a temporary folder for its downloads.
 * One release is published before the updater is made, so the first check has something to find.
 * Further releases can be published during the test, and the folder can be listed to see what a
 * download left behind.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { systemClock } from '../../../lib/pure/clock.ts'
import type { Channel } from '../../../services/releases/releases.ts'
import { startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aReader } from '../feed/releases.fixture.ts'
import type { ChannelPreference } from './channel-preference.ts'
import { Updater, type UpdaterDependencies } from './updater.ts'

export const installerBytes = Buffer.alloc(300_000, 'a')

/** Version 1.0.0, whose services have released 2.0.0 on its channel. */
export async function anUpdater(
  preference: ChannelPreference = { channel: 'stable', switching: false },
  changes: Partial<UpdaterDependencies> = {},
) {
  const [services, folder] = await Promise.all([startServices(), temporaryFolder()])
  // The archive file is rewritten with the same bytes each time, so releases differ in version and
  // channel but not in content.
  async function publish(version: string, channel: Channel = preference.channel) {
    const archive = join(folder, 'archive')
    await writeFile(archive, installerBytes)
    await services.office.releases.publish({ version, channel, archive })
  }
  await publish('2.0.0')
  const downloadFolder = join(folder, 'downloads')
  // The changes are spread last and so win over the defaults above them.
  const updater = new Updater({
    ...aReader({ updateHost: services.origin }),
    downloadFolder,
    preference,
    clock: systemClock,
    ...changes,
  })
  onTestFinished(() => updater.close())
  // The folder is first made by a download, so one that can't be listed counts as empty.
  const downloads = () => readdir(downloadFolder).catch(() => [])
  return { services, updater, publish, downloads, installer: join(downloadFolder, 'vrd-2.0.0.tar.gz') }
}
