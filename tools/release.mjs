// npm run release -- <version> [channel]: packages this clone as that version, and publishes it to the local services.

import { openLocalReleases } from './package/local-releases.mjs'
import { makePackage } from './package/make-package.mjs'
import { fail } from './run.mjs'

const channels = ['stable', 'latest', 'beta', 'internal']
const [version, channel = 'stable'] = process.argv.slice(2)
if (!version || !channels.includes(channel)) fail(`Write: npm run release -- <version> [${channels.join('|')}]`)

const archive = await makePackage(version, { variant: channel === 'internal' ? { channel } : {} })
await (await openLocalReleases()).publish({ version, channel, archive })
console.log(`${version} is the release of the channel "${channel}". The developers' page can withdraw it.`)
