import { newSecret } from '../store/tokens.ts'
import type { Account } from './accounts.ts'
import { type EnrolmentDependencies, enrol } from './enrolment.ts'

const colleague = { phone: '13800000099', nickname: '周远', avatarId: 'lab-v1-08' }

/** The trial account's colleague, whom the samples of several route families need. */
export function ensureColleague(dependencies: EnrolmentDependencies): Account {
  return (
    dependencies.accounts.findByPhone(colleague.phone) ?? enrol(dependencies, { ...colleague, password: newSecret() })
  )
}
