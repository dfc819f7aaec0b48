import { billingConsentFields, type CloudCatalog, type CloudComputer, currentTermsOf } from '../client/index.ts'
import type { CloudPendingOperation } from '../operations/pending-operation.ts'

export interface CloudProjectState {
  view: 'local' | 'cloud'
  /** Empty for a new computer. */
  computerId: string
  offerId: string
  name: string
  catalog?: CloudCatalog
  computers: CloudComputer[]
  /** The stored operation hasn't been read yet. */
  restoring: boolean
  /** Why no cloud project can be made now. */
  blocked: string
  /** Stored, and not settled. */
  request?: CloudPendingOperation
  /** The service can't tell what became of it, so it isn't followed any more. */
  isUncertain: boolean
  progress: string
  error: string
}

export function offersOf({ catalog, offerId }: CloudProjectState) {
  const offers = catalog?.offers.filter(({ family }) => family === 'standard') ?? []
  return { offers, chosen: offers.find(({ id }) => id === offerId) ?? offers[0] }
}

/** Returns nothing while the choices don't allow a project. */
export function createRequestOf(state: CloudProjectState): object | undefined {
  const { catalog, computers, computerId, restoring, blocked, request } = state
  const name = state.name.trim()
  if (restoring || blocked || request || !name || !catalog?.enabled || !catalog.service_active) return undefined
  if (!computerId) {
    const { chosen } = offersOf(state)
    if (!chosen?.available) return undefined
    return { name, ...billingConsentFields(chosen.billing), offer_id: chosen.id, offer_revision: chosen.revision }
  }
  const computer = computers.find(({ id }) => id === computerId)
  if (!computer || !['ready', 'stopped', 'queued', 'starting'].includes(computer.state)) return undefined
  const terms = computer.service.billing && currentTermsOf(computer, catalog)
  return { name, ...billingConsentFields(terms), computer_id: computerId }
}

/** A project that is on its way opens once it is there, which mustn't be in the middle of making a local one. */
export function mayGoLocal({ request, isUncertain }: CloudProjectState): boolean {
  return !request || isUncertain
}

export function statusLineOf({ progress, catalog }: CloudProjectState): string {
  if (progress || !catalog) return progress
  if (!catalog.enabled) return '云端电脑暂未开放创建。开放后可在这里选择已有电脑，或查看规格、费用后开通新电脑。'
  return catalog.service_active ? '项目与这台电脑绑定，之后从项目列表进入。' : '当前账号尚未开通云端服务。'
}
