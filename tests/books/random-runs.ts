/*
 * Lets shoppers compete while their services are killed and started again on the same data folder,
 * then audits what is left. Each wave opens five markets, counts the requests of all their
 * shoppers together and restarts the services at one randomly drawn request. All waves add to the
 * same confirmed counts, which the audit holds against the database.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDataFolder } from '../../services/store/data-folder.ts'
import { tables } from '../../services/tables.ts'
import { KillableProgram } from '../support/machine/killable-program.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { seededRandom } from '../support/random.ts'
import { audit } from './audit.ts'
import type { Market } from './market.ts'
import { type Confirmed, Shopper } from './shopper.ts'

/** So many runs go on side by side, and share one kill. */
const runsInWave = 5
/** A wave sends more than this. */
const latestKillAtRequest = 120

interface Trial {
  services: KillableProgram
  origin: string
  confirmed: Confirmed
  random(): number
  restart(): Promise<unknown>
}

/** Lets clients compete while the services are killed, and then audits the books. */
export async function randomRuns(count: number, seed: number) {
  const folder = await mkdtemp(join(tmpdir(), 'virelo-books-'))
  const services = new KillableProgram(await bundleProgram('tests/books/doomed-services.ts'))
  const start = (port: string) => services.start<{ origin: string }>(['--data', folder, '--port', port])
  const confirmed = { orders: 0, redemptions: 0, claims: 0 }
  let kills = 0
  try {
    const { origin } = await start('0')
    const restart = async () => {
      await services.kill()
      kills++
      // The old port is used again, because the shoppers keep the origin they were given.
      return start(new URL(origin).port)
    }
    const trial = { services, origin, confirmed, restart, random: seededRandom(seed) }
    // 50 runs make ten waves. A count that is not a multiple of five is rounded up to a whole
    // wave.
    for (let run = 0; run < count; run += runsInWave) await runWave(trial)
    // This last kill is not counted. It ends the services before their database is opened here.
    await services.kill()
    const database = openDataFolder(folder, tables, () => {})
    const paidOrders = database.figure("SELECT count(*) FROM orders WHERE status = 'paid'")
    const broken = audit(database, confirmed)
    database.close()
    return { ...confirmed, paidOrders, kills, broken, complaints: services.complaints }
  } finally {
    await services.kill()
    await rm(folder, { recursive: true, force: true })
  }
}

async function runWave({ services, restart, ...shared }: Trial): Promise<void> {
  const markets: Market[] = []
  while (markets.length < runsInWave) markets.push(await services.ask({}))
  // A draw of 0.25 picks the 30th request of the wave, whichever shopper sends it.
  let requestsLeft = Math.ceil(shared.random() * latestKillAtRequest)
  let restarted: Promise<unknown> | undefined
  const beforeRequest = () => {
    requestsLeft--
    // Not awaited, so requests go on while the services die. The counter passes zero once, which
    // makes one kill a wave.
    if (requestsLeft === 0) restarted = restart()
  }
  const shoppers = markets.flatMap(market =>
    market.tokens.map(token => new Shopper({ ...shared, market, token, beforeRequest })),
  )
  await Promise.all(shoppers.map(shopper => shopper.run()))
  // The shoppers may be done before the restart is, and the next wave needs running services. A
  // failed restart also surfaces here.
  await restarted
}
