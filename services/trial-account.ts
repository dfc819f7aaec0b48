import type { Account } from './account/accounts.ts'
import { enrol } from './account/enrolment.ts'
import type { BackOffice } from './back-office.ts'
import type { Ground } from './ground.ts'
import { DAY_MS, HOUR_MS } from './store/durations.ts'

const TRIAL_PHONE = '13800000000'
export const USUAL_TRIAL_PASSWORD = 'virelo-trial'

/** The account that is there from the start. It is made once; what its user changes afterwards stays. */
export function ensureTrialAccount(ground: Ground, office: BackOffice, password: string): Account {
  return office.accounts.findByPhone(TRIAL_PHONE) ?? ground.database.transaction(() => create(ground, office, password))
}

function create({ now }: Ground, office: BackOffice, password: string): Account {
  const trial = enrol(office, { phone: TRIAL_PHONE, password, nickname: '林晓', avatarId: 'lab-v1-03', tier: 'pro' })
  office.memberships.charge(trial.id, 9_500_000, now() - 2 * DAY_MS)
  office.memberships.charge(trial.id, 1_200_000, now() - HOUR_MS)
  return trial
}
