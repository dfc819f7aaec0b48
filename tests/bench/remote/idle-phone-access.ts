/*
 * Measures what phone access costs an idle desktop, as a multiple of what a bare loop of the same
 * claims costs. `measure` samples the processor with access off, switches it on, waits until the
 * journal has been worked through, and samples again. The bare loop comes last, because it repeats
 * a claim that the desktop has made. The files changed during the second sample make up the other
 * figure.
 */
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { DeviceRequest } from '../../../common/remote/index.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { Phone } from '../../support/services/phone.ts'
import { type SeenRequest, TestServices } from '../../support/services.ts'
import type { Figure } from '../measuring/figure.ts'
import { cpuPercentDuring } from '../measuring/process-costs.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'

const entries = 5000
/**
 * Waited before both samples, so that work left over from the switch before them is not taken for
 * idling.
 */
const settleMs = 15_000
const idleMs = 40_000

/** What the claims and catalogues add to a desktop that only registers. The window has no part in either. */
export async function idlePhoneAccess(): Promise<Figure[]> {
  const services = await TestServices.start()
  const installation = await Installation.create({ serviceOrigin: services.origin })
  const { userData } = installation
  const ask = (request: DeviceRequest) =>
    inWindow(installation, page => page.evaluate(request => window.desktop.device(request), request))
  // Leaves out the processes started with `--user-data-dir`, which belong to the window's browser.
  const idlePercent = () => cpuPercentDuring(installation, idleMs, command => !command.includes('--user-data-dir'))

  async function measure(): Promise<Figure[]> {
    const phone = new Phone(services)
    await inWindow(installation, page => signIn(page, services.trial))
    await phone.untilOnline()
    // Access goes off before the journal is replaced, so that the desktop is not using the file
    // meanwhile. The first sample then has the same journal on disk as the second.
    await ask({ kind: 'disable' })
    await fillJournal(userData)
    await sleep(settleMs)
    const off = await idlePercent()

    await ask({ kind: 'authorize-projects' })
    // The desktop sends requests about the stored operations after access returns. Until there are
    // as many as entries, it is catching up and not idle.
    while (services.requests(/\/operations\//).length < entries) await sleep(500)
    await sleep(settleMs)
    // Taken right before the sample, so that files written while catching up do not count.
    const since = Date.now()
    const on = await idlePercent()
    const written = await filesChangedSince(userData, since)
    // The phone may claim too, so the path has to be a host's. The last such claim is the one the
    // desktop was repeating while idle.
    const bare = await bareLoopPercent(services.origin, services.requests(/\/claim$/).findLast(isHostRequest))
    const parts = `${on.toFixed(2)} − ${off.toFixed(2)} % of a core against ${bare.toFixed(2)}`
    const cost = `idle phone access with 5,000 journal entries, against a bare loop (${parts})`
    // With 0.9 % on, 0.5 % off and 0.25 % for the bare loop, the value is (0.9 - 0.5) / 0.25 =
    // 1.6.
    return [
      { name: cost, value: (on - off) / bare, unit: 'times', goal: { atMost: 2 } },
      {
        name: `files that it writes meanwhile ${written.join(' ')}`.trim(),
        value: written.length,
        unit: '',
        goal: { atMost: 0 },
      },
    ]
  }

  try {
    return await duringRun(installation.launch(), measure)
  } finally {
    await installation.remove()
    await services.close()
  }
}

const isHostRequest = ({ path }: SeenRequest) => path.includes('/hosts/')

async function fillJournal(userData: string): Promise<void> {
  const folder = join(userData, 'remote-devices')
  // A recursive listing gives paths relative to the folder, so the result can be joined to it as
  // it is.
  const name = (await readdir(folder, { recursive: true })).find(path => path.endsWith('.workspace'))
  const journal = Array.from({ length: entries }, () => {
    const operation_id = randomUUID()
    const session_id = randomUUID()
    const input = { operation_id, kind: 'session.send', session_id, text: '请检查这批样本的测序质量。' }
    // The pairs become one object keyed by operation id. Each entry already has its receipt, so it
    // stands for finished work.
    return [operation_id, { input, receipt: { status: 'applied', result: { session_id } } }]
  })
  await writeFile(join(folder, name ?? ''), JSON.stringify(Object.fromEntries(journal)))
}

async function filesChangedSince(folder: string, since: number): Promise<string[]> {
  const changed = []
  for (const path of await readdir(folder, { recursive: true })) {
    // The window's polls end up in the reports, with phone access and without.
    if (/^(chromium|observability)/.test(path)) continue
    const entry = await stat(join(folder, path))
    // Folders are left out, since their time changes whenever an entry in them is added or
    // removed.
    if (entry.isFile() && entry.mtimeMs >= since) changed.push(path)
  }
  return changed
}

/** It repeats the desktop's last claim at the desktop's pace, once it is as warm as that. */
async function bareLoopPercent(origin: string, claim: SeenRequest | undefined): Promise<number> {
  if (!claim) throw new Error('The desktop has claimed nothing')
  // These two headers belong to the desktop's own connection, and `fetch` sets its own.
  const { host: _host, connection: _connection, ...headers } = claim.headers
  // JSON is also a valid JavaScript expression, so the program can spread this array as the two
  // arguments of `fetch`.
  const request = JSON.stringify([origin + claim.path, { method: 'POST', headers, body: claim.body.toString() }])
  // The claims without pause warm the program up, and the 5 seconds let it settle before the
  // measurement. `cpuUsage` counts microseconds, so 80,000 of them over 40,000 ms give 80,000 / 10
  // / 40,000 = 0.2 % of a core.
  const program = `
    async function claim() {
      const response = await fetch(...${request})
      if (!response.ok) throw new Error(await response.text())
      await response.json()
    }
    for (let count = 0; count < ${entries}; count++) await claim()
    await new Promise(resolve => setTimeout(resolve, 5000))
    const start = performance.now()
    const before = process.cpuUsage()
    while (performance.now() - start < ${idleMs}) {
      await claim()
      await new Promise(resolve => setTimeout(resolve, 500))
    }
    const { user, system } = process.cpuUsage(before)
    console.log((user + system) / 10 / (performance.now() - start))`
  // A process of its own keeps the work of this benchmark and its services out of the result. The
  // module type allows `await` at the top level.
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', program])
  return Number(stdout)
}
