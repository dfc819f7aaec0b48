// node doomed-drive.js --data <folder> --port <port>: the local services, with the faults that FAULT_PLAN lists.

import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { readSettings } from '../../services/settings.ts'
import { driveContents } from '../support/services/drive-contents.ts'
import { startServicesInChild } from '../support/services/services-in-child.ts'
import { PlannedFaults } from './planned-faults.ts'

const { dataFolder, trialPassword } = readSettings(process.argv.slice(2), {})
const { origin, trial, office } = await startServicesInChild({
  faults: new PlannedFaults(JSON.parse(process.env.FAULT_PLAN ?? ''), fault => process.send?.({ fault })),
  watcher: {
    effect({ name, detail }) {
      // In a file, since a message could be lost with the process.
      if (name === 'object-part.received') appendFileSync(join(dataFolder, 'parts.log'), `${JSON.stringify(detail)}\n`)
    },
  },
})
process.on('message', () => {
  const { reserved_bytes: reservedBytes } = office.drive.quota.usage(trial.id)
  process.send?.({ contents: driveContents(office, trial.id), reservedBytes })
})
process.send?.({ origin, phone: trial.phone, password: trialPassword })
