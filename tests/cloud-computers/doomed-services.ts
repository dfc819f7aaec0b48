// node doomed-services.js --data <folder>: the local services, which tell their parent a token and a computer's process.

import { startServicesInChild } from '../support/services/services-in-child.ts'

const { origin, office, trial, supervisor } = await startServicesInChild({ port: 0 })
process.on('message', ({ computerId }: { computerId: string }) =>
  process.send?.({ pid: supervisor.findPid(computerId) }),
)
process.send?.({ origin, token: office.sessions.open(trial.id), consent: office.computers.tariff.consent })
