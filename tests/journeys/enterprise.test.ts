/*
 * Starts the enterprise edition and calls the listed channels through window.desktop, expecting
 * the same refusal from all of them. It then switches a setting on, restarts, and finds it still
 * on, without any sign-in. The run ends with a runtime check and with proof that the services
 * received no request at all.
 */
import { expect, test } from 'vitest'
import { gatedRequests } from '../../common/bridge/index.ts'
import { startJourney } from '../support/journeys/journey.ts'

// Spelt out, so that the test doesn't share a mistake with the gate's own patterns.
const excludedChannels = `
  login logout register registration-code registration-agreements registration-document password-recovery
  recover-account business-request business-sync collaboration-view collaboration-image collaboration-images-warm
  collaboration-query collaboration-draft collaboration-send cloud-transfer cloud-transfer-tasks cloud-drop
  cloud-preview cloud-plan-migration share answer-feedback avatar-read avatar-subscribe avatar-library device
  sandbox-query sandbox-submit sandbox-cancel sandbox-preview library-list library-preview research-directory
  check-updates select-update-channel install-update open-download-page`.match(/\S+/g)

test('the enterprise edition refuses what needs the maker, and keeps settings without an account', async () => {
  const journey = await startJourney({ edition: 'enterprise' })
  // The prefix vrd: is stripped before the lookup, so vrd:login matches login. A listed word
  // without a channel adds no method, and the count of 38 below then fails.
  const methods = Object.entries(gatedRequests)
    .filter(([channel]) => excludedChannels?.includes(channel.replace('vrd:', '')))
    .map(([, { method }]) => method)

  const answers = await journey.page.evaluate(
    names => Promise.all(names.map(name => Reflect.get(window.desktop, name)([]))),
    methods as string[],
  )
  const refusal = { ok: false, code: 'FEATURE_UNAVAILABLE', message: '此功能不在企业版中提供。' }
  expect(answers).toEqual(Array(38).fill(refusal))

  await journey.picture('first-page')

  // Matches only a switch that is both on and enabled, so the wait also covers a time in which it
  // is disabled.
  const switchedOn = () => journey.page.getByRole('switch', { name: '显示思考过程', checked: true, disabled: false })
  await journey.control('button', '偏好设置').click()
  await journey.control('switch', '显示思考过程').click()
  await switchedOn().waitFor()
  await journey.picture('configuration')
  await journey.restart()
  await journey.control('button', '偏好设置').click()
  await switchedOn().waitFor()

  expect(await journey.page.evaluate(() => window.desktop.runtimeCheck())).toMatchObject({
    value: { verified: true, message: '真实 App Server 握手与空历史查询通过；未调用模型。' },
  })
  expect(journey.services.requests()).toEqual([])
})
