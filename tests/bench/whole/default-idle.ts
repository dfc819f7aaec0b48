import { setTimeout as sleep } from 'node:timers/promises'
import { allSamples } from '../../../services/trial-account.ts'
import { Installation } from '../../support/installation.ts'
import { signIn } from '../../support/person.ts'
import { TestServices } from '../../support/services.ts'
import type { Figure } from '../measuring/figure.ts'
import { cpuPercentDuring } from '../measuring/process-costs.ts'
import { duringRun, inWindow } from '../measuring/runs.ts'

/** After a start Chromium tidies up for most of a minute, and V8 compiles for some five what goes on for hours. */
const settleMs = 300_000
const idleMs = 90_000

/** As a user leaves it who has changed nothing: the phone's access is on. */
export async function* defaultIdle(): AsyncIterable<Figure> {
  const services = await TestServices.start({ samples: allSamples })
  const installation = await Installation.create({ serviceOrigin: services.origin })
  try {
    await duringRun(installation.launch(), () => inWindow(installation, page => signIn(page, services.trial)))
    const value = await duringRun(installation.launch(), async () => {
      await sleep(settleMs)
      return cpuPercentDuring(installation, idleMs)
    })
    yield { name: 'idle with the default settings', value, unit: '% of a core', goal: { atMost: 1.5 } }
  } finally {
    await installation.remove()
    await services.close()
  }
}
