import type { Host, Hosts } from '../relay/hosts.ts'
import type { Place } from './config.ts'
import type { HostReports, Reported } from './host-reports.ts'

/** A computer on which plans can run, with what it last said that it has. */
export interface Target {
  kind: Place['kind']
  id: string
  name: string
  state: string
  plans_v1: boolean
  projects: Reported<'projects'>[]
  sessions: Reported<'sessions'>[]
}

export class Targets {
  constructor(private readonly dependencies: { hosts: Hosts; reports: HostReports }) {}

  list(accountId: number): Target[] {
    return this.dependencies.hosts.list(accountId).map(host => this.targetOf(host))
  }

  find(accountId: number, place: Place): Target | undefined {
    const host = this.dependencies.hosts.find(place.target_id)
    return host?.accountId === accountId && host.kind === place.kind ? this.targetOf(host) : undefined
  }

  private targetOf(host: Host): Target {
    const { hosts, reports } = this.dependencies
    const { kind, id, name, registration } = host
    return {
      ...{ kind, id, name },
      state: hosts.isOnline(host) ? 'ready' : 'offline',
      plans_v1: kind === 'cloud_computer' || registration?.capabilities?.plans_v1 === true,
      projects: reports.list(id, 'projects'),
      sessions: reports.list(id, 'sessions'),
    }
  }
}

/** Without what a session is doing, which would make the page read everything again at each turn. */
export function targetView(target: Target) {
  return { ...target, sessions: target.sessions.map(({ status, ...session }) => session) }
}
