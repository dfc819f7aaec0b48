/*
 * Starts an unpacked build, signs in and reads a snapshot through the window's own bridge, which
 * must report the packaged version, a verified runtime and a signed-in account.
 */
import { expect, test } from 'vitest'
import { aPackagedVersion } from '../support/journeys/package-journey.ts'
import { signIn } from '../support/person.ts'

test('the package starts from where it is unpacked, with its runtime intact', { timeout: 300_000 }, async () => {
  const { journey } = await aPackagedVersion('1.2.3')
  await journey.start()
  await signIn(journey.page, journey.services.trial)

  expect(await journey.page.evaluate(() => window.desktop.snapshot())).toMatchObject({
    value: { version: '1.2.3', runtime: { verified: true }, account: { status: 'signed-in' } },
  })
  await journey.quit()
})
