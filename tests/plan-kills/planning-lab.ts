/*
 * Runs the desktop and the services as separate processes on one temporary folder, so that tests
 * can kill either and start it again on the same data. Opening it starts the services, then the
 * desktop, signs in and waits until a project is offered as a target for plans. After that, plans
 * are made and read over HTTP, while the user acts through the desktop. Closing it ends the
 * processes and removes the folder.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { CloudPlan, PlanTarget } from '../../common/plans/index.ts'
import { aPlanConfig } from '../../common/plans/plans.fixture.ts'
import { newId } from '../../lib/pure/clock.ts'
import { PatientUser } from '../queue-kills/patient-user.ts'
import { eventually } from '../support/eventually.ts'
import { KillableProgram } from '../support/machine/killable-program.ts'
import { processesNaming } from '../support/machine/processes.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { traceHeaders } from '../support/services.ts'

export type Programs = Awaited<ReturnType<typeof bundlePrograms>>

/** The processes that a kill ends, in turn. */
export const victimSets = [['desktop'], ['services'], ['desktop', 'services']] as const

/** Far below a run's own time limits, so that no run passes by being given up. */
export const patience = { limitMs: 150_000 }

export async function bundlePrograms() {
  return {
    desktop: await bundleProgram('tests/queue-kills/doomed-desktop.ts'),
    services: await bundleProgram('tests/queue-kills/doomed-services.ts'),
  }
}

/** The main process and the services, each a process of its own, with one project on which plans can run. */
export class PlanningLab {
  /**
   * Filled as the services report requests to their model, with times from this process's
   * performance.now().
   */
  readonly modelRequests: { at: number; body: string }[] = []
  readonly user: PatientUser
  projectId = ''
  revision = 0
  private readonly desktop: KillableProgram
  private readonly services: KillableProgram
  /**
   * Replaced by what the services report at every start, so calls read it afresh.
   */
  private access = { origin: '', token: '', phone: '', password: '' }
  private targetId = ''
  private folder = ''

  constructor(programs: Programs) {
    this.desktop = new KillableProgram(programs.desktop)
    this.services = new KillableProgram(programs.services, ({ modelRequest: body }) => {
      if (body) this.modelRequests.push({ at: performance.now(), body })
    })
    this.user = new PatientUser(this.desktop, () => {})
  }

  get complaints(): string {
    return this.desktop.complaints + this.services.complaints
  }

  async open(): Promise<void> {
    const { user } = this
    this.folder = await mkdtemp(join(tmpdir(), 'virelo-plans-'))
    await mkdir(join(this.folder, 'cells'))
    // Port 0 lets the system pick a free one. Restarts then ask for that same port again.
    await this.startServices('0')
    // Their model holds its first answer back until it is told something.
    this.services.tell({})
    await this.startDesktop()
    const { phone, password } = this.access
    this.revision = (await user.ask<{ revision: number }>('vrd:login', { phone, password })).revision
    // The desktop program answers this dialog itself, with the cells folder it was started with.
    const path = await user.ask<string>('vrd:choose-project-directory')
    this.projectId = (await user.act({ kind: 'projectCreate', path, key: newId() })).projectId ?? ''
    await user.ask('vrd:device', { kind: 'authorize-projects' })
    // A target without projects is passed over, as a plan needs both ids.
    const findTarget = async () =>
      (await this.call<{ items: PlanTarget[] }>('targets')).items.find(it => it.projects[0])
    this.targetId = (await eventually('the project in the catalogue', findTarget, patience)).id
  }

  /** Its time is this minute, so it falls due as it is made. */
  async addDuePlan(note: string): Promise<CloudPlan> {
    // Near the end of a minute, the plan could be made after its own time had passed. From second
    // 56, five more seconds lead to second 1 of the next minute.
    if (new Date().getSeconds() > 55) await sleep(5000)
    // The first 16 characters of the ISO string end with the minute, and it is in UTC, like the
    // plan's time zone.
    const [start_date, local_time] = new Date().toISOString().slice(0, 16).split('T')
    const config = aPlanConfig({
      type: 'agent',
      status: 'active',
      note,
      schedule: { start_date, local_time, time_zone: 'UTC' },
      execution_target: { kind: 'desktop', target_id: this.targetId, project_id: this.projectId },
    })
    return (await this.call<{ result: CloudPlan }>('plans', { operation_id: newId(), expected_revision: 0, config }))
      .result
  }

  /**
   * Sends a POST if there is a body and a GET otherwise. An answer outside the 2xx range is thrown
   * with its text.
   */
  async call<Answer>(path: string, body?: object): Promise<Answer> {
    const { origin, token } = this.access
    // Without "close", a later call could pick up a kept connection to services that have been
    // killed since.
    const headers = { ...traceHeaders(), authorization: `Bearer ${token}`, connection: 'close' }
    const post = body && {
      method: 'POST',
      body: JSON.stringify(body),
      headers: { ...headers, 'content-type': 'application/json' },
    }
    const answer = await fetch(`${origin}/api/plans/v1/${path}`, { headers, ...post })
    if (!answer.ok) throw new Error(await answer.text())
    return (await answer.json()) as Answer
  }

  async killAndRestart(victims: readonly ('desktop' | 'services')[]): Promise<void> {
    await Promise.all(victims.map(victim => this[victim].kill()))
    // The services come back first and on their old port: a desktop that wasn't killed still knows
    // that address, and a new one is given it at its start.
    if (victims.includes('services')) await this.startServices(new URL(this.access.origin).port)
    if (victims.includes('desktop')) await this.startDesktop()
  }

  async close(): Promise<void> {
    await Promise.all([this.desktop.kill(), this.services.kill()])
    // Runtimes are processes of their own and may outlive the desktop, so they are looked up by
    // their data folder and killed before it is removed.
    for (const runtime of await processesNaming(join(this.folder, 'desktop/data'))) runtime.kill()
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  private async startServices(port: string): Promise<void> {
    this.access = await this.services.start(['--data', join(this.folder, 'services'), '--port', port])
  }

  private async startDesktop(): Promise<void> {
    const args = [join(this.folder, 'desktop'), join(this.folder, 'cells')]
    await this.desktop.start(args, { VRD_TEST_SERVICE_ORIGIN: this.access.origin })
  }
}
