/*
 * Opens a plugin from the list and returns functions bound to its panel, so that equally named
 * buttons elsewhere don't match.
 */
import { openApp } from '../person.ts'
import type { Journey } from './journey.ts'

/** From a task. Returns the ways to use that plugin's panel. */
export async function openPlugin(journey: Journey, name: string) {
  await openApp(journey.page, '插件')
  await journey.control('navigation', '插件列表').getByText(name).click()
  const panel = journey.control('region', name)
  const button = (label: string) => panel.getByRole('button', { name: label, exact: true })
  return {
    button,
    press: (label: string) => button(label).click(),
    // Finds text that contains these words; without `timeout`, Playwright's default applies.
    untilSays: (text: string, timeout?: number) => panel.getByText(text).waitFor({ timeout }),
  }
}
