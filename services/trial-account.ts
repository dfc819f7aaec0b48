import type { Account } from './account/accounts.ts'
import { enrol } from './account/enrolment.ts'
import type { BackOffice } from './back-office.ts'
import { addCollaborationSamples } from './collaboration/samples/samples.ts'
import { addComputerSamples } from './computers/samples.ts'
import { addDriveSamples } from './drive/samples.ts'
import { addLiteratureSamples } from './literature/samples.ts'
import { addMembershipSamples } from './membership/samples.ts'
import { addNoticeSamples } from './notices/samples.ts'
import { addPaymentSamples } from './payments/samples.ts'
import { addPlanSamples } from './plans/samples.ts'
import { addRewardSamples } from './rewards/samples.ts'
import { addSandboxSamples } from './sandbox/samples.ts'
import { addSharingSamples } from './sharing/samples.ts'
import type { Database } from './store/database.ts'
import { addWebSamples } from './web/samples.ts'

const trialPhone = '13800000000'
export const usualTrialPassword = 'virelo-trial'

/** One function for each route family that has something to show. */
const samples = {
  membership: addMembershipSamples,
  payments: addPaymentSamples,
  rewards: addRewardSamples,
  collaboration: addCollaborationSamples,
  computers: addComputerSamples,
  drive: addDriveSamples,
  literature: addLiteratureSamples,
  sharing: addSharingSamples,
  sandbox: addSandboxSamples,
  notices: addNoticeSamples,
  plans: addPlanSamples,
  web: addWebSamples,
}

export type SampleName = keyof typeof samples
export const allSamples = Object.keys(samples) as SampleName[]

interface TrialDependencies extends BackOffice {
  database: Database
  now(): number
}

/** The account that is there from the start. It is made once; what its user changes afterwards stays. */
export function ensureTrialAccount(dependencies: TrialDependencies, password: string, wanted: SampleName[]): Account {
  const create = () => {
    const trial = enrol(dependencies, {
      phone: trialPhone,
      password,
      nickname: '林晓',
      avatarId: 'lab-v1-03',
      tier: 'pro',
    })
    for (const name of wanted) samples[name]({ ...dependencies, trialPassword: password }, trial.id)
    return trial
  }
  return dependencies.accounts.findByPhone(trialPhone) ?? dependencies.database.transaction(create)
}
