/*
 * Bundles the services' own modules and opens their release store in this process. Settings are
 * read from no arguments and an empty environment, so the caller's shell can't redirect them.
 */
import { importTypeScript } from '../import-typescript.mjs'

/** The releases of the services that `npm start` runs. */
export async function openLocalReleases() {
  const { readSettings } = await importTypeScript('services/settings.ts')
  const { ReleaseKey } = await importTypeScript('services/downloads/release-key.ts')
  const { Releases } = await importTypeScript('services/releases/releases.ts')
  const { dataFolder, releaseKeyFile } = readSettings([], {})
  return new Releases({ dataFolder, releaseKey: new ReleaseKey(releaseKeyFile), now: Date.now })
}
