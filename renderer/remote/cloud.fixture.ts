/*
 * Supplies sample cloud records, and a page with a scripted service, for tests. The builders lay
 * the given facts over defaults that fit together: the session belongs to project `p1`, and the
 * computer's `offer_id` names the catalog's one offer. `aCloudPage` adds a drafts store in memory,
 * which a test can fill beforehand and inspect afterwards.
 */
import { DesktopError } from '../../common/errors/index.ts'
import { aPageWithService } from '../account/scripted-service.fixture.ts'
import type {
  CloudCatalog,
  CloudComputer,
  CloudOffer,
  CloudProject,
  CloudSession,
  CloudWorkspace,
} from './client/index.ts'

export const computerId = 'a'.repeat(32)
/**
 * Shared by the offer and the computer, so their terms agree unless a test replaces one of them.
 */
const terms = { rules_version: 'r1', tariff_version: 1, mode: 'enforced' }

const service = { family: 'standard', cpu: 2, memory_mib: 4096, disk_gib: 20, environment: 'Python', terms: '' }

export function aCatalog(offer: Partial<CloudOffer> = {}): CloudCatalog {
  const standard = { ...service, id: 'standard', revision: 1, name: '标准型', available: true, billing: terms }
  // The given fields change the one standard offer and don't add another: `{ available: false }`
  // yields a catalog whose sole offer can't be had.
  return { enabled: true, service_active: true, offers: [{ ...standard, ...offer }] }
}

export function aComputer(facts: Partial<CloudComputer> = {}): CloudComputer {
  const standing = { id: computerId, name: '分析机', state: 'ready', offer_id: 'standard', capabilities: {} }
  // The merge is shallow, so a given `service` replaces the whole default, including its billing
  // terms.
  return { ...standing, service: { ...service, billing: terms }, ...facts }
}

export function aCloudProject(facts: Partial<CloudProject> = {}): CloudProject {
  return { id: 'p1', name: '低氧', description: '', archived: false, revision: 0, updated_at: 1, ...facts }
}

export function aCloudSession(facts: Partial<CloudSession> = {}): CloudSession {
  return { id: 's1', project_id: 'p1', title: '作图', archived: false, status: 'idle', updated_at: 1, ...facts }
}

export function aWorkspace(facts: Partial<CloudWorkspace> = {}): CloudWorkspace {
  return { computer: aComputer(), projects: [aCloudProject()], sessions: [aCloudSession()], ...facts }
}

/** A page with a scripted service and a drafts store, which holds one cloud operation at a time. */
export function aCloudPage(answers: Record<string, unknown>, stored: Record<string, unknown> = {}) {
  const page = aPageWithService(answers)
  // A copy, so writes don't reach the object passed in. The test gets this same map back and sees
  // later changes in it.
  const drafts = new Map(Object.entries(stored))
  // Only the beginning of the key counts; whatever follows the prefix may differ.
  const isOperation = (key: string) => /^cloud-(computer-pending|sidebar-operation)/.test(key)
  page.fake.answerKinds('vrd:business-draft', {
    read: ({ key }) => drafts.get(key) ?? null,
    clear: ({ key }) => {
      drafts.delete(key)
      return null
    },
    write: ({ key, value }) => {
      // An operation may be written again under its own key. While `cloud-computer-pending` is
      // held, though, writing `cloud-sidebar-operation` throws and stores nothing until the first
      // is cleared. Other drafts aren't limited.
      if (isOperation(key) && [...drafts.keys()].some(other => other !== key && isOperation(other))) {
        throw new DesktopError('CLOUD_OPERATION_PENDING', '请先确认上一个云端操作的结果。')
      }
      drafts.set(key, value)
      return null
    },
  })
  return { ...page, drafts }
}
