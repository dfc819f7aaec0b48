// A version of the application with nothing in it but its part in an update.
// stand-in <its folder> <helper> [archive of the next version] [update arguments]

import { once } from 'node:events'
import { appendFileSync, existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { basename, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { usualPatience } from '../../main/updates/install/install-transaction.ts'
import { PosixInstallTransaction } from '../../main/updates/install/posix-install-transaction.ts'
import { plansIn } from '../support/samples/update-plans.ts'

const [folder = '', helperSource = '', ...args] = process.argv.slice(2)
const userData = process.env.XDG_CONFIG_HOME ?? ''
const runningVersion = basename(folder)
const patience = { ...usualPatience, registrationMs: 60_000 }
const installed = { userData, target: join(folder, '../..'), runningVersion, patience }
const transaction = new PosixInstallTransaction({ ...installed, platform: 'linux', helperSource })

if (existsSync(join(folder, 'slow'))) await sleep(1000)

// The lock of the one instance, which also keeps this process running.
const lock = createServer().on('error', () => process.exit())
await once(lock.listen(`\0${userData}`), 'listening')
if (await transaction.recover(args)) process.exit()
await transaction.acknowledge(args, !existsSync(join(folder, 'broken')))

const phases = (await plansIn(userData)).map(plan => plan.phase)
const opening = { version: runningVersion, pid: process.pid, phases, variables: Object.keys(process.env) }
appendFileSync(join(userData, 'opened'), `${JSON.stringify(opening)}\n`)

const archive = args.find(argument => argument.endsWith('.tar.gz'))
if (archive) {
  const helper = await transaction.prepare(JSON.parse(readFileSync(`${archive}.json`, 'utf8')), archive)
  await helper.start('install')
  process.exit()
}
