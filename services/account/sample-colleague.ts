import type { Account } from './accounts.ts'
import { type EnrolmentDependencies, enrol } from './enrolment.ts'

export interface ColleagueDependencies extends EnrolmentDependencies {
  trialPassword: string
}

export const colleague = { phone: '13800000099', nickname: '周远', avatarId: 'lab-v1-08' }

/** The trial account's colleague, whom the samples of several route families need. They share its password. */
export function ensureColleague(dependencies: ColleagueDependencies, person = colleague): Account {
  const { accounts, trialPassword } = dependencies
  return accounts.findByPhone(person.phone) ?? enrol(dependencies, { ...person, password: trialPassword })
}
