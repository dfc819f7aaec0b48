/*
 * Brings desktops and cloud computers into one shape, so that plans can treat them alike. Desktops
 * come from the relay's hosts and cloud computers from their registry, and both get their projects
 * and sessions from the host reports under their own id. Targets are put together anew at each
 * call, so their state is as fresh as those sources. targetView then prepares one for the page.
 */
import type { Computers } from '../../computers/computers.ts'
import { type Consent, offers } from '../../computers/offers.ts'
import type { Computer } from '../../computers/registry.ts'
import type { Host, Hosts } from '../../relay/hosts.ts'
import type { Place } from '../config/plan-config.ts'
import type { HostReports, Reported } from './host-reports.ts'

/** A computer on which plans can run, with what it last said that it has. */
export interface Target {
  kind: Place['kind']
  id: string
  name: string
  state: 'ready' | 'offline' | 'stopped' | 'starting'
  plans_v1: boolean
  projects: Reported<'projects'>[]
  sessions: Reported<'sessions'>[]
  /** The terms under which a plan may start a cloud computer. */
  billing?: Consent & { label: string }
}

/**
 * A computer that is stopping or has failed counts as offline, not as stopped. The Record type
 * demands an entry here for each state a computer can have.
 */
const computerStates: Record<Computer['state'], Target['state']> = {
  ready: 'ready',
  starting: 'starting',
  recovering: 'starting',
  stopped: 'stopped',
  stopping: 'offline',
  error: 'offline',
}

/**
 * Typed as unknown so that a status which is null or missing can be looked up too. It then counts
 * as not busy, as does a status not listed here.
 */
const busyStatuses: unknown[] = ['starting', 'running', 'stopping', 'waiting_input', 'children_running']

export const isBusy = ({ status }: Reported<'sessions'>) => busyStatuses.includes(status)

export class Targets {
  constructor(private readonly dependencies: { hosts: Hosts; computers: Computers; reports: HostReports }) {}

  list(accountId: number): Target[] {
    const { hosts, computers } = this.dependencies
    // Hosts of other kinds are left out, since cloud computers are added from their registry.
    const desktops = hosts.list(accountId).filter(({ kind }) => kind === 'desktop')
    return [...desktops.map(it => this.desktop(it)), ...computers.registry.list(accountId).map(it => this.computer(it))]
  }

  /**
   * Searches the account's own list, so a place on another account's computer isn't found. The
   * kind has to match as well as the id.
   */
  find(accountId: number, { kind, target_id }: Place): Target | undefined {
    return this.list(accountId).find(target => target.kind === kind && target.id === target_id)
  }

  private desktop(host: Host): Target {
    const { id, name, registration } = host
    return {
      kind: 'desktop',
      id,
      name,
      ...this.contentsOf(id),
      state: this.dependencies.hosts.isOnline(host) ? 'ready' : 'offline',
      plans_v1: registration?.capabilities?.plans_v1 === true,
    }
  }

  /**
   * Unlike a desktop it is taken to support plans without having said so, which lets one that is
   * stopped be chosen as well.
   */
  private computer({ id, name, state, offerId }: Computer): Target {
    const label = `${offers[offerId].name}电脑在开机期间按时长使用智能体额度。`
    return {
      kind: 'cloud_computer',
      id,
      name,
      state: computerStates[state],
      plans_v1: true,
      ...this.contentsOf(id),
      billing: { ...this.dependencies.computers.tariff.consent, label },
    }
  }

  /**
   * A host that has reported nothing gets two empty lists.
   */
  private contentsOf(hostId: string) {
    const { reports } = this.dependencies
    return { projects: reports.list(hostId, 'projects'), sessions: reports.list(hostId, 'sessions') }
  }
}

/** Without what a session is doing, which would make the page read everything again at each turn. */
export function targetView(target: Target) {
  // Copies the target and its sessions, because the session objects belong to the shared cache of
  // the reports and isBusy still needs their status there.
  return { ...target, sessions: target.sessions.map(({ status, ...session }) => session) }
}
