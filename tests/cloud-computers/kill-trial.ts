import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { eventually } from '../support/eventually.ts'
import { KillableProgram } from '../support/machine/killable-program.ts'
import { processesNaming } from '../support/machine/processes.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { seededRandom } from '../support/random.ts'
import type { Answer } from '../support/services/cloud-computer.ts'
import { traceHeaders } from '../support/services.ts'
import { runTrials } from '../support/trials.ts'

const killsPerTrial = 10
const ends = ['applied', 'accepted_by_runtime', 'rejected', 'cancelled']
const projectName = '试验'
const fileName = '记录.txt'

/** Returns how each operation ended. Throws unless each had the one effect that its receipt says, or none. */
export async function killDuringOperations(scale: { kills: number; sideBySide: number }) {
  const program = await bundleProgram('tests/cloud-computers/doomed-services.ts')
  return runTrials(scale, seed => new KillTrial(program, seed).run())
}

/** A window that sends operations to one computer, and kills it or the services at some moment of each. */
class KillTrial {
  private readonly services: KillableProgram
  private readonly random: () => number
  private link = { origin: '', token: '', consent: {} }
  private folder = ''
  private computerId = ''
  private projectId = ''
  private sessionId = ''

  constructor(
    program: string,
    private readonly seed: number,
  ) {
    this.services = new KillableProgram(program)
    this.random = seededRandom(seed)
  }

  async run(): Promise<string[]> {
    this.folder = await mkdtemp(join(tmpdir(), 'virelo-cloud-kills-'))
    try {
      await this.begin()
      const outcomes: string[] = []
      for (let count = 0; count < killsPerTrial; count++) outcomes.push(await this.step(count))
      assert.equal(this.services.complaints, '')
      return outcomes
    } catch (cause) {
      throw new Error(`The trial with seed ${this.seed} failed. ${this.services.complaints}`, { cause })
    } finally {
      await this.killServices()
      await rm(this.folder, { recursive: true, force: true })
    }
  }

  private async begin(): Promise<void> {
    await this.startServices()
    const wanted = { name: projectName, offer_id: 'standard', offer_revision: 1, ...this.link.consent }
    const { computer_id, result } = await this.settle('/tasks', { operation_id: randomUUID(), ...wanted })
    this.computerId = computer_id
    this.projectId = result.project_id
    this.sessionId = result.session_id
    await writeFile(this.file, '开始')
    // The computer may be another user than the test.
    await chmod(this.file, 0o666)
  }

  private get file(): string {
    return join(this.folder, 'computers', this.computerId, 'disk/projects', projectName, fileName)
  }

  private step(count: number): Promise<string> {
    const steps = [
      () => this.send(`消息 ${count}`),
      () => this.enqueue(`排队 ${count}`),
      () => this.save(`内容 ${count}`),
      () => this.rename(`名字 ${count}`),
      () => this.createSession(),
    ]
    return (steps[count % steps.length] as () => Promise<string>)()
  }

  private async send(text: string): Promise<string> {
    const message = { session_id: this.sessionId, text, effort: 'low', permission: 'workspace', attachment_ids: [] }
    const receipt = await this.underFire('task-submissions', { ...message, ...this.link.consent }, 1200)
    // The user sends a message that has come back once more. Nothing that the kill has left may stand in its way.
    const again = { operation_id: randomUUID(), project_id: this.projectId, ...message, ...this.link.consent }
    const isSent = receipt.status === 'accepted_by_runtime'
    const last = isSent ? receipt : await this.settle(`/computers/${this.computerId}/task-submissions`, again)
    assert.equal(last.status, 'accepted_by_runtime', JSON.stringify([receipt, last]))
    this.sessionId = last.session_id
    assert.equal(await this.countCopies(text), 1, `“${text}” is ${JSON.stringify(receipt)}`)
    return `message ${receipt.status}`
  }

  private async enqueue(text: string): Promise<string> {
    const receipt = await this.underFire('operations', { kind: 'queue.enqueue', session_id: this.sessionId, text }, 600)
    this.sessionId = receipt.result.session_id ?? this.sessionId
    const isHeldBack = (await this.read(this.sessionId)).composer.items.length > 0
    if (isHeldBack) await this.emptyQueue()
    assert.equal(await this.countCopies(text), Number(receipt.status === 'applied'), JSON.stringify(receipt))
    return `queued message ${receipt.status}${isHeldBack ? ', held back' : ''}`
  }

  /** A turn that was cut off holds the queue back until the user lets it go on. */
  private emptyQueue(): Promise<unknown> {
    return eventually('an empty queue', async () => {
      const { items, revision: expected_revision } = (await this.read(this.sessionId)).composer
      if (items.length === 0) return true
      const [{ id: queue_item_id, status }] = items
      const queue_action = status === 'uncertain' ? 'resolveAccepted' : 'resume'
      const change = { kind: 'queue.update', queue_action, queue_item_id, expected_revision }
      const request = { operation_id: randomUUID(), project_id: this.projectId, session_id: this.sessionId, ...change }
      await this.settle(`/computers/${this.computerId}/operations`, request)
      return false
    })
  }

  /** Nothing tells later whether a save took place, so it may stay uncertain. */
  private async save(file_text: string): Promise<string> {
    const before = await readFile(this.file, 'utf8')
    const path = `/computers/${this.computerId}/sessions/${encodeURIComponent(this.sessionId)}/query`
    const { version } = await eventually('the file', async () => {
      const { pending, snapshot } = await this.call(path, { kind: 'files.read', path: fileName })
      return !pending && snapshot
    })
    const change = { kind: 'files.save', session_id: this.sessionId, path: fileName, version, file_text }
    const { status } = await this.underFire('operations', change, 100, [...ends, 'uncertain'])
    const allowed = { applied: [file_text], rejected: [before] }[status as string] ?? [before, file_text]
    assert.ok(allowed.includes(await readFile(this.file, 'utf8')), `The file doesn't fit to a save that is ${status}`)
    return `save ${status}`
  }

  private async countCopies(text: string): Promise<number> {
    const pages = await Promise.all((await this.catalogue()).sessions.map(({ id }: Answer) => this.read(id)))
    return pages.flatMap(page => page.items).filter(item => item.text === text).length
  }

  private async rename(name: string): Promise<string> {
    const [before] = (await this.catalogue()).projects
    const change = { kind: 'project.update', expected_revision: before.revision, patch: { name } }
    const { status } = await this.underFire('operations', change, 100)
    const [after] = (await this.catalogue()).projects
    const expected = status === 'applied' ? [name, before.revision + 1] : [before.name, before.revision]
    assert.deepEqual([after.name, after.revision], expected)
    return `rename ${status}`
  }

  private async createSession(): Promise<string> {
    const before = (await this.catalogue()).sessions.length
    const { status, result } = await this.underFire('operations', { kind: 'session.create' }, 100)
    assert.equal((await this.catalogue()).sessions.length, before + Number(status === 'applied'))
    this.sessionId = result.session_id ?? this.sessionId
    return `session ${status}`
  }

  private async underFire(route: string, fields: object, withinMs: number, statuses = ends): Promise<Answer> {
    const path = `/computers/${this.computerId}/${route}`
    const request = { operation_id: randomUUID(), project_id: this.projectId, ...fields }
    const { pid } = await this.services.ask<{ pid: number }>({ computerId: this.computerId })
    // Its answer may never come. The window then sends the same request again.
    const first = this.call(path, request).catch(() => {})
    await sleep(this.random() ** 2 * withinMs)
    if (this.random() < 0.5) {
      process.kill(pid, 'SIGKILL')
      await eventually(
        'the computer’s end',
        async () => (await this.services.ask<Answer>({ computerId: this.computerId })).pid !== pid,
      )
    } else {
      await this.killServices()
      await this.startServices()
    }
    await first
    const start = { operation_id: randomUUID(), action: 'start', ...this.link.consent }
    await this.settle(`/computers/${this.computerId}/lifecycle`, start)
    return this.settle(path, request, statuses)
  }

  private settle(path: string, request: object, statuses = ends): Promise<Answer> {
    return eventually(`the end of ${JSON.stringify(request)}`, async () => {
      const receipt = await this.call(path, request)
      return statuses.includes(receipt.status) && receipt
    })
  }

  /** A computer publishes its catalogue before it answers a read. */
  private async catalogue(): Promise<Answer> {
    await this.read(this.sessionId)
    return this.call(`/computers/${this.computerId}/workspace`)
  }

  private read(sessionId: string): Promise<Answer> {
    return eventually('a session at rest', async () => {
      const { pending, snapshot } = await this.call(`/computers/${this.computerId}/sessions/${sessionId}`)
      return !pending && !['starting', 'running'].includes(snapshot.status) && snapshot
    })
  }

  private async call(path: string, body?: object): Promise<Answer> {
    const headers = {
      ...traceHeaders(),
      authorization: `Bearer ${this.link.token}`,
      'content-type': 'application/json',
    }
    const init = { method: body ? 'POST' : 'GET', headers, body: body && JSON.stringify(body) }
    const answer = await fetch(`${this.link.origin}/api/cloud-computers/v1${path}`, init)
    assert.ok(answer.ok, `${path}: ${await answer.clone().text()}`)
    return (await answer.json()) as Answer
  }

  private async startServices(): Promise<void> {
    this.link = await this.services.start(['--data', this.folder])
  }

  private async killServices(): Promise<void> {
    await this.services.kill()
    await eventually(
      'the computer to end with the services',
      async () => (await processesNaming(this.folder)).length === 0,
    )
  }
}
