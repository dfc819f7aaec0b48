import { ScriptedModel } from '../../../services/model/scripted-model.ts'
import { type ServerDependencies, startServer } from '../../../services/server.ts'
import { readSettings } from '../../../services/settings.ts'
import { Clock } from '../../../services/store/clock.ts'

type Given = Partial<Omit<ServerDependencies, 'watcher'>> & { watcher?: Partial<ServerDependencies['watcher']> }

/** The local services in a process that a test has started in order to kill it. They end with that test, too. */
export function startServicesInChild({ clock = new Clock(), watcher, ...given }: Given = {}) {
  process.once('disconnect', () => process.exit())
  return startServer({
    ...readSettings(process.argv.slice(2), {}),
    passwordCost: 16,
    samples: [],
    clock,
    model: new ScriptedModel({ clock }),
    watcher: { textMessage: () => {}, failed: error => console.error(error), ...watcher },
    ...given,
  })
}
