import { expect, test } from 'vitest'
import { type Journey, startJourney } from '../support/journey.ts'

async function presence(journey: Journey) {
  const answer = await journey.page.evaluate(() => window.desktop.desktopPresence())
  return answer.ok ? answer.value : answer
}

test('start, see the first page, close, bring back, quit', async () => {
  const journey = await startJourney()
  expect(await journey.page.title()).toBe('Virelo Desktop')
  await journey.picture('first-page')

  await journey.closeWindow()
  await expect.poll(() => presence(journey)).toMatchObject({ phase: 'running', minimized: true })

  expect(await journey.installation.launch().exited).toBe(0)
  await expect.poll(() => presence(journey)).toMatchObject({ visible: true, minimized: false, focused: true })

  await journey.quit()
})
