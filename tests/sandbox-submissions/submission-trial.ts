/*
 * Submits sandbox jobs while an answer is lost, a request fails, the client is killed or the
 * account changes, and then counts what remains. `trySubmissions` chooses the mishaps and gives
 * them to a `Trial`. There `suffer` lets one strike the first submission, and `submitThrough`
 * repeats it under the same marker and compares jobs, charges and the desktop's own list with the
 * table of mishaps. Kills and account switches act in the middle of a request through `intercept`,
 * which serves one job order.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { newMarker } from '../../main/components/sandbox/ledger.ts'
import { seededRandom } from '../support/random.ts'
import { aClustering, aSandboxDesktop } from '../support/services/sandbox-desktop.ts'
import { faults, TestServices } from '../support/services.ts'

const order = 'POST /api/v1/sandbox/jobs'

/** With what each must leave behind, once the very same submission has been tried again. */
const mishaps = {
  none: 'job',
  'lost answer': 'job',
  'lost request': 'blocked',
  'service down': 'blocked',
  refusal: 'job',
  'killed before sending': 'blocked',
  'killed after sending': 'job',
  'account switch': 'job',
} as const

type Mishap = keyof typeof mishaps

/** One scientist's desktop. A kill leaves the running client hanging until all is checked, and starts another on its files. */
class Trial {
  private readonly user
  private readonly submission
  private desktop!: Awaited<ReturnType<typeof aSandboxDesktop>>
  /**
   * Made anew for each submission. The intercepted request of a killed client hangs on it until
   * the facts are gathered.
   */
  private checked = deferred()
  private intercept?: (send: () => Promise<Response>) => Promise<Response>

  constructor(
    private readonly services: TestServices,
    private readonly folder: string,
  ) {
    this.user = services.addAccount()
    this.submission = aClustering(services, this.user)
  }

  async start(): Promise<this> {
    this.desktop = await aSandboxDesktop(this.services, this.folder, this.user, (url, init) => {
      const { intercept } = this
      if (!intercept || init?.method !== 'POST' || !String(url).endsWith('/sandbox/jobs')) return fetch(url, init)
      // Cleared before use, so that the repeated submissions reach the services undisturbed.
      this.intercept = undefined
      return intercept(() => fetch(url, init))
    })
    return this
  }

  /** Returns what was wrong. */
  async submitThrough(mishap: Mishap): Promise<string[]> {
    // All repeats carry this marker, and the counts below look for it in job names and charge
    // details. Jobs of earlier rounds on the same account are thus left out.
    const marker = newMarker()
    this.checked = deferred()
    const { projectId } = this.submission
    // Turns a rejection into its code, so an expected refusal does not end the trial. It reads
    // `this.desktop` at each call, so after a kill it submits through the new client.
    const submit = (as = marker) =>
      this.desktop.jobs.submit(this.submission, as).then(
        () => 'accepted',
        ({ code }) => code,
      )
    await this.suffer(mishap, submit)
    await submit()
    const { jobs, uncertain } = await this.desktop.jobs.query({ kind: 'jobs', projectId })
    // Repeats the submission once more after the desktop has asked for its jobs. The counts that
    // follow cover this attempt too.
    await submit()

    const isMarked = (name: unknown) => String(name).includes(marker)
    // After `refusal` this is 1: one job, one charge and nothing uncertain. After `lost request`
    // it is 0: no job, no charge and one uncertain submission, and even a new marker is turned
    // away with `SANDBOX_UNCERTAIN`.
    const wanted = mishaps[mishap] === 'job' ? 1 : 0
    const facts = {
      jobs:
        this.services.office.sandbox.jobs.list(this.user.id, projectId).filter(job => isMarked(job.job_name)).length ===
        wanted,
      charges: this.services.effects('sandbox-job.charged').filter(({ detail }) => isMarked(detail)).length === wanted,
      found: jobs.filter(job => isMarked(job.name) && job.owned).length === wanted,
      unconfirmed: uncertain === 1 - wanted,
      blocked: wanted === 1 || (await submit(newMarker())) === 'SANDBOX_UNCERTAIN',
    }
    // Only now may the killed client's request fail. Until here its code could go no further and
    // disturb the facts.
    this.checked.resolve()
    return Object.entries(facts).flatMap(([fact, holds]) => (holds ? [] : [`${mishap}: ${fact}`]))
  }

  private async suffer(mishap: Mishap, submit: () => Promise<unknown>): Promise<unknown> {
    const { services } = this
    if (mishap === 'lost answer') services.faults.next(order, faults.loseAnswer())
    if (mishap === 'lost request') services.faults.next(order, faults.dropRequest())
    if (mishap === 'service down') services.faults.next(order, faults.answerWith(503))
    if (mishap === 'refusal') services.faults.next(order, faults.answerWith(429))
    if (mishap === 'account switch') return this.switchDuring(submit)
    if (!mishap.startsWith('killed')) return submit()
    const killed = deferred()
    this.intercept = async send => {
      // Reads the answer to its end, so the services have dealt with the order before the client
      // counts as killed.
      if (mishap === 'killed after sending') await (await send()).arrayBuffer()
      killed.resolve()
      await this.checked.promise
      throw new Error('The process is gone')
    }
    // The intercepted submission cannot settle before `checked`, so `killed` ends the race. Should
    // `submit` finish without reaching the order, the race ends as well instead of hanging.
    await Promise.race([killed.promise, submit()])
    return this.start()
  }

  private async switchDuring(submit: () => Promise<unknown>): Promise<void> {
    const { account, signIn } = this.desktop
    // The answer is held back until somebody else has signed in, so the client receives it under
    // the wrong account.
    this.intercept = async send => {
      const answer = await send()
      await account.logout()
      await signIn(this.services.trial)
      return answer
    }
    await submit()
    await this.desktop.jobs.query({ kind: 'catalog' })
    await account.logout()
    await signIn(this.user)
  }
}

/** Submits so many jobs, with every mishap in turn and then at random. Returns what was wrong. */
export async function trySubmissions(count: number, seed = 1): Promise<string[]> {
  const services = await TestServices.start()
  const folder = await mkdtemp(join(tmpdir(), 'virelo-submissions-'))
  const random = seededRandom(seed)
  const names = Object.keys(mishaps) as Mishap[]
  const problems: string[] = []
  try {
    let trial: Trial | undefined
    for (let index = 0; index < count; index++) {
      // The first eight rounds take the mishaps in the table's order, the rest are drawn. Of 20
      // submissions, 12 are drawn.
      const mishap = names[index] ?? names[Math.floor(random() * names.length)] ?? 'none'
      // A new trial brings a new account but keeps the folder, so several accounts may follow one
      // another on the same files.
      trial ??= await new Trial(services, folder).start()
      problems.push(...(await trial.submitThrough(mishap)))
      // A submission that never arrived blocks its account for good.
      if (mishaps[mishap] === 'blocked') trial = undefined
    }
    return problems
  } finally {
    await services.close()
    await rm(folder, { recursive: true, force: true })
  }
}
