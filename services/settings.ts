/*
 * Turns command-line arguments and environment variables into one settings object. The arguments
 * are parsed first, the port is checked as text and as a number, and then each folder is made
 * absolute. The upstream settings come from the environment through their own reader.
 */
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { readUpstreamSettings } from './model/upstream/upstream-settings.ts'
import { usualTrialPassword } from './trial-account.ts'

const usualPort = '47820'
/**
 * The largest number a 16-bit TCP port can hold.
 */
const highestPort = 65_535

/** What the command line and the environment say. Folders are relative to the repository, where the program runs. */
export function readSettings(args: string[], environment: NodeJS.ProcessEnv) {
  // parseArgs is strict by default, so an unknown option or a stray positional argument throws
  // here. It knows strings and booleans alone, which is why the port stays text until the end.
  const { values } = parseArgs({
    args,
    options: {
      port: { type: 'string', default: usualPort },
      data: { type: 'string', default: '.local/services' },
      downloads: { type: 'string', default: '.local/downloads' },
      'release-key': { type: 'string', default: '.local/signing/release-key.json' },
      'cloud-host': { type: 'string', default: 'out/cloud-host' },
      runtime: { type: 'string', default: 'resources/runtime' },
      companions: { type: 'string', default: 'renderer/art/companions' },
      stickers: { type: 'string', default: 'renderer/collaboration/stickers/pictures' },
    },
  })
  // The pattern turns away an empty value, `-1` and `1e3`, which Number would accept. `65535`
  // passes and `65536` throws.
  if (!/^\d+$/.test(values.port) || Number(values.port) > highestPort) {
    throw new Error(`--port must be a number from 0 to ${highestPort}`)
  }
  return {
    port: Number(values.port),
    dataFolder: resolve(values.data),
    downloadFolder: resolve(values.downloads),
    releaseKeyFile: resolve(values['release-key']),
    computerPrograms: { host: resolve(values['cloud-host']), runtime: resolve(values.runtime) },
    companionFolder: resolve(values.companions),
    stickerFolder: resolve(values.stickers),
    trialPassword: environment.VIRELO_TRIAL_PASSWORD || usualTrialPassword,
    upstream: readUpstreamSettings(environment),
  }
}
