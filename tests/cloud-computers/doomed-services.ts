// node doomed-services.js --data <folder>: the local services, which tell their parent a token and a computer's process.

import { ScriptedModel } from '../../services/model/scripted-model.ts'
import { startServer } from '../../services/server.ts'
import { readSettings } from '../../services/settings.ts'
import { Clock } from '../../services/store/clock.ts'

const clock = new Clock()
const { origin, office, trial, supervisor } = await startServer({
  ...readSettings(process.argv.slice(2), {}),
  port: 0,
  passwordCost: 16,
  samples: [],
  clock,
  model: new ScriptedModel({ clock }),
  watcher: { textMessage: () => {}, failed: error => console.error(error) },
})
process.on('message', ({ computerId }: { computerId: string }) =>
  process.send?.({ pid: supervisor.findPid(computerId) }),
)
process.once('disconnect', () => process.exit())
process.send?.({ origin, token: office.sessions.open(trial.id), consent: office.computers.tariff.consent })
