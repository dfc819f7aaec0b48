import { Timers } from '../../../lib/timers.ts'
import type { MainWindow } from '../../../shell/index.ts'

const limitMs = 15_000
const pollMs = 50

const waitForAppShell = `new Promise(resolve => {
  const check = () => {
    if (document.querySelector('[data-testid=app-shell]:has(main):has(.sidebar)')) resolve(true)
    else setTimeout(check, ${pollMs})
  }
  check()
})`

/** Whether the page draws the application's frame in time. The limit is kept here: a hung page keeps none. */
export async function windowHandshake(window: MainWindow): Promise<boolean> {
  const timers = new Timers()
  const tooLate = new Promise(resolve => timers.after(limitMs, () => resolve(false)))
  // A page that dies meanwhile hasn't come up.
  const answer = await Promise.race([window.evaluate(waitForAppShell).catch(() => false), tooLate])
  timers.close()
  return answer === true
}
