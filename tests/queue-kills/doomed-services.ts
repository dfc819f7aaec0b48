// node doomed-services.js --data <folder> --port <port>: the local services, which tell their parent what the model is sent.

import { once } from 'node:events'
import { ScriptedModel } from '../../services/model/scripted-model.ts'
import { say, silence } from '../../services/model/scripts/language.ts'
import { readSettings } from '../../services/settings.ts'
import { Clock } from '../../services/store/clock.ts'
import { startServicesInChild } from '../support/services/services-in-child.ts'

const { port, trialPassword } = readSettings(process.argv.slice(2), {})
const clock = new Clock()
const model = new ScriptedModel({ clock, paceMs: 10 })
const answer = say('收到。这条回答分成几段送出，好让中断也能落在它的中间。')
// biome-ignore lint/correctness/useYield: it calls no tool
model.script = function* () {
  return [answer]
}
// The first turn lasts until the parent has queued the other messages behind it.
if (port === 0) model.next([silence(once(process, 'message')), answer])

const { origin, trial, office } = await startServicesInChild({
  clock,
  model,
  watcher: {
    received({ method, path, body }) {
      if (method === 'POST' && path === '/api/model/v1/responses') process.send?.({ modelRequest: body.toString() })
    },
  },
})
process.send?.({ origin, phone: trial.phone, password: trialPassword, token: office.sessions.open(trial.id) })
