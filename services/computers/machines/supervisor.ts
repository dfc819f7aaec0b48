/*
 * Runs a loop that brings machines into line with the records. Each look first reviews the
 * computers that are switched on, then advances the operations, and last starts or stops machines
 * as the records now ask. A machine's end comes back through a promise, which removes the run and
 * writes down the computer's new state for a later look to act on. Uncertain operations are
 * settled on the side, so the loop doesn't wait for them.
 */
import { join } from 'node:path'
import type { FaultSwitches } from '../../faults/fault-switches.ts'
import { HttpServer } from '../../http/http-server.ts'
import type { Operations } from '../../http/operations.ts'
import { Router } from '../../http/router.ts'
import type { Clock } from '../../store/clock.ts'
import { minuteMs, secondMs } from '../../store/durations.ts'
import type { Watcher } from '../../watcher.ts'
import { type Doubt, Settler } from '../operations/settler.ts'
import { type Computer, isComingUp } from '../registry.ts'
import type { Programs } from './confinement.ts'
import { Machine } from './machine.ts'
import { type MachineRouteDependencies, machineRoutes } from './machine-routes.ts'

interface SupervisorDependencies extends MachineRouteDependencies {
  dataFolder: string
  computerPrograms: Programs
  operations: Operations
  clock: Clock
  watcher: Watcher
  faults?: FaultSwitches
}

interface Run {
  machine: Machine
  /** By the machine's own time, which a test doesn't move. */
  launchedAt: number
  /**
   * Set once, with ??=, so that later looks at a computer that is still stopping don't stop it
   * again.
   */
  stopping?: Promise<void>
  /** Settles when its end has been written down. */
  ended: Promise<void>
}

const startLimitMs = minuteMs

/** Makes processes follow the computers' records, and the operations follow both. It looks again at every wake-up. */
export class Supervisor {
  private readonly runs = new Map<string, Run>()
  private readonly settling = new Set<string>()
  private readonly lifetime = new AbortController()
  private readonly settler: Settler
  private isClosing = false

  constructor(private readonly dependencies: SupervisorDependencies) {
    const { registry, power, pages } = dependencies.computers
    this.settler = new Settler({ ...dependencies, pages })
    // They have ended with the services' last run.
    for (const { id } of registry.listSwitchedOn()) power.noteEnded(id, 'stopped')
    this.watch().catch(this.report)
  }

  /** Of the outermost process of a computer that runs. */
  findPid(computerId: string): number | undefined {
    return this.runs.get(computerId)?.machine.pid
  }

  async close(): Promise<void> {
    const { registry, power } = this.dependencies.computers
    this.isClosing = true
    // The records change first, and the look that follows starts the stops. A computer without a
    // run is then noted as ended, because isClosing keeps it from being launched.
    for (const { accountId, id } of registry.listSwitchedOn()) power.stop(accountId, id)
    this.look()
    await Promise.all([...this.runs.values()].map(({ ended }) => ended))
    // Comes last, since a stop that is still catching up on pages was given this signal.
    this.lifetime.abort()
  }

  private async watch(): Promise<void> {
    const { wakeups } = this.dependencies.clock
    const { signal } = this.lifetime
    while (!signal.aborted) {
      this.look()
      // While machines run it looks at least once a second, because a start can pass its time
      // limit without any wake-up. With none, it sleeps until woken.
      await wakeups.next({ signal, waitMs: this.runs.size > 0 ? secondMs : Number.POSITIVE_INFINITY })
    }
  }

  private look(): void {
    const { registry, dispatcher } = this.dependencies.computers
    try {
      for (const computer of registry.listSwitchedOn()) this.review(computer)
      for (const doubt of dispatcher.advanceAll()) this.settle(doubt)
      // The reviews and the operations may have started or stopped some.
      for (const computer of registry.listSwitchedOn()) this.follow(computer)
    } catch (error) {
      this.report(error)
    }
  }

  private review(computer: Computer): void {
    const { computers, relay } = this.dependencies
    const run = this.runs.get(computer.id)
    if (computer.state === 'ready') computers.power.review(computer)
    if (!run || !isComingUp(computer)) return
    // A start that takes over a minute is stopped without a change of its record. If noteEnd still
    // finds it neither stopping nor ready, it records an error.
    if (relay.hosts.find(computer.id)?.instance) computers.power.noteReady(computer)
    else if (performance.now() - run.launchedAt > startLimitMs) run.stopping ??= run.machine.stop()
  }

  private follow(computer: Computer): void {
    const run = this.runs.get(computer.id)
    if (run && computer.state === 'stopping') run.stopping ??= this.stop(computer, run.machine)
    // A machine that is still ending counts as a run, so no second one is launched on the same
    // disk before noteEnd has removed it.
    if (run) return
    if (computer.state === 'stopping' || this.isClosing)
      this.dependencies.computers.power.noteEnded(computer.id, 'stopped')
    else this.launch(computer)
  }

  private launch(computer: Computer): void {
    const { relay, dataFolder, computerPrograms, operations, clock, watcher, faults } = this.dependencies
    const router = new Router(machineRoutes(this.dependencies, computer), operations)
    const machine = new Machine({
      folder: join(dataFolder, 'computers', computer.id),
      programs: computerPrograms,
      greeting: { computerId: computer.id, token: relay.hosts.admitComputer(computer) },
      serve: listener => new HttpServer({ listener, router, clock, watcher, faults }),
    })
    const ended = machine.ended.then(complaints => this.noteEnd(computer, complaints)).catch(this.report)
    this.runs.set(computer.id, { machine, ended, launchedAt: performance.now() })
  }

  private async stop({ id, chargedUntil }: Computer, machine: Machine): Promise<void> {
    const wasReady = chargedUntil !== null
    // Done while the machine still runs. A failure is reported but doesn't hold back the stop.
    if (wasReady) await this.dependencies.computers.pages.catchUp(id, this.lifetime.signal).catch(this.report)
    await machine.stop()
  }

  /** One that ends by itself is started again, unless it never got as far as its first claim. */
  private noteEnd({ id, name }: Computer, complaints: string): void {
    const { computers, watcher } = this.dependencies
    // Read afresh, since the computer passed in dates from the launch and doesn't show what has
    // happened to it since.
    const { state } = computers.registry.read(id)
    this.runs.delete(id)
    if (state !== 'stopping') watcher.computerFailed?.(name, complaints)
    computers.power.noteEnded(id, state === 'stopping' ? 'stopped' : state === 'ready' ? 'recovering' : 'error')
  }

  private settle(doubt: Doubt): void {
    const key = `${doubt.computerId} ${doubt.operation.operation_id}`
    // The same doubt can come back at each look, so one that is being settled is left alone. Its
    // key goes when the attempt ends, even in failure, and a later look may try again.
    if (this.settling.has(key)) return
    this.settling.add(key)
    this.settler
      .settle(doubt, this.lifetime.signal)
      .catch(this.report)
      .finally(() => this.settling.delete(key))
  }

  private readonly report = (error: unknown): void => {
    if (!this.lifetime.signal.aborted) this.dependencies.watcher.failed(error)
  }
}
