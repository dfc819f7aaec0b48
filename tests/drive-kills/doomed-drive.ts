// node doomed-drive.js --data <folder> --port <port>: the local services, with the faults that FAULT_PLAN lists.

import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import { ScriptedModel } from '../../services/model/scripted-model.ts'
import { startServer } from '../../services/server.ts'
import { readSettings } from '../../services/settings.ts'
import { Clock } from '../../services/store/clock.ts'
import { driveContents } from '../support/samples/drive-contents.ts'
import { PlannedFaults } from './planned-faults.ts'

const settings = readSettings(process.argv.slice(2), {})
const clock = new Clock()
const { origin, trial, office } = await startServer({
  ...settings,
  passwordCost: 16,
  samples: [],
  clock,
  model: new ScriptedModel({ clock }),
  faults: new PlannedFaults(JSON.parse(process.env.FAULT_PLAN ?? ''), fault => process.send?.({ fault })),
  watcher: {
    effect({ name, detail }) {
      // In a file, since a message could be lost with the process.
      if (name === 'object-part.received')
        appendFileSync(join(settings.dataFolder, 'parts.log'), `${JSON.stringify(detail)}\n`)
    },
    textMessage: () => {},
    failed: error => console.error(error),
  },
})
process.on('message', () => {
  const { reserved_bytes: reservedBytes } = office.drive.quota.usage(trial.id)
  process.send?.({ contents: driveContents(office, trial.id), reservedBytes })
})
process.once('disconnect', () => process.exit())
process.send?.({ origin, phone: trial.phone, password: settings.trialPassword })
