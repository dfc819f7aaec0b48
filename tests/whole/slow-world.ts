/*
 * Sets gates before the ends of all the work. One promise, `released`, holds back the web page and
 * two answers of the model, while each request in `lastRequests` has a hold of its own.
 * `untilAllIsUnderWay` tells when every gate has been reached, and `goOn` opens them all. Each
 * call makes new gates and replaces the model's script.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { browserCall } from '../../services/model/scripts/browser-tools.ts'
import type { Script } from '../../services/model/scripts/language.ts'
import { steps, type TestServices } from '../support/services.ts'

/** What each of these asks last: the services do it, and only their answer is held back. */
const lastRequests = [
  /^PUT \/objects/,
  /^POST .*\/collaboration\/.*\/messages$/,
  /^POST .*\/shares\/[^/]+\/publish$/,
  /\.tar\.gz/,
]

export const assignments = { task: '读网页并请人帮忙', subTask: '帮忙核对', plan: '按时汇总' }

/** Services, a model and a web site that let everything begin, and nothing end until `goOn`. */
export async function slowDown(services: TestServices) {
  const released = deferred()
  const siteAsked = deferred()
  const helperAsked = deferred()
  const planAsked = deferred()
  const site = createServer((_, response) => {
    siteAsked.resolve()
    void released.promise.then(() => response.end('<title>到了</title>'))
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`

  const script: Script = function* ({ text }) {
    if (text.includes(assignments.subTask)) {
      helperAsked.resolve()
      return [steps.silence(released.promise), steps.say('核对完了。')]
    }
    if (text.includes(assignments.plan)) {
      planAsked.resolve()
      return [steps.silence(released.promise), steps.say('汇总完了。')]
    }
    if (text !== assignments.task) return [steps.say('好的。')]
    const helper = { task_name: 'check', display_name: '助手', message: assignments.subTask }
    // The helper is called before the page is opened, as the held page would otherwise keep it
    // from starting.
    yield [steps.call('collaboration.spawn_agent', helper)]
    yield [browserCall('navigate', { url })]
    return [steps.say('网页读完了。')]
  }
  services.model.script = script
  const held = lastRequests.map(match => services.hold(match))

  return {
    // Seven signals: the page, the helper and the plan were asked, and the four held requests have
    // arrived.
    untilAllIsUnderWay: () =>
      Promise.all([siteAsked, helperAsked, planAsked].map(it => it.promise).concat(held.map(it => it.arrived))),
    goOn() {
      released.resolve()
      for (const { release } of held) release()
      site.close().closeIdleConnections()
    },
  }
}
