/*
 * Brings people into the messenger and works its conversations for them. A test prepares the
 * services first, then calls `enterMessenger`, which starts the window, signs in and shows the
 * messenger; a second person joins through `aSecondWindow` on the same services. The locators are
 * looked up anew at each use, so one may be made before its target is drawn.
 */
import type { Locator } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { eventually } from '../eventually.ts'
import { signIn } from '../person.ts'
import { TestMessenger } from '../services/messenger.ts'
import type { ServiceOptions, TestAccount } from '../services.ts'
import { installFor, Journey, prepareJourney } from './journey.ts'

/** Services with a friend of the trial account, before any window is open: a test first says what has been written. */
export async function prepareMessenger(options?: ServiceOptions) {
  const journey = await prepareJourney(options)
  const { services } = journey
  const messenger = new TestMessenger(services)
  const friend = services.addAccount({ nickname: '苏禾' })
  return { journey, messenger, friend, chat: messenger.direct(services.trial, friend) }
}

export async function enterMessenger(journey: Journey, account: TestAccount = journey.services.trial): Promise<void> {
  await journey.start()
  await signIn(journey.page, account)
  await showMessenger(journey)
}

/** Another person's application, against the same services. */
export async function aSecondWindow({ services }: Journey, account: TestAccount): Promise<Journey> {
  const journey = new Journey(await installFor(services), services)
  // Registered before signing in, so that a window whose sign-in fails is finished too.
  onTestFinished(() => journey.finish(), 80_000)
  await enterMessenger(journey, account)
  return journey
}

export async function showMessenger(journey: Journey): Promise<void> {
  await journey.control('navigation', '主导航').getByRole('button', { name: /^协作/ }).click()
}

/**
 * The button's name only has to begin with the title, so `苏禾` also finds one that goes on after
 * it.
 */
export const entryOf = (journey: Journey, title: string): Locator =>
  journey.control('navigation', '全部会话').getByRole('button', { name: new RegExp(`^${title}`) })

export const streamOf = ({ page }: Journey): Locator => page.getByRole('log')

export const editorOf = ({ page }: Journey): Locator =>
  page.locator('.collaboration-chat-pane:visible [contenteditable="true"]')

/**
 * A string must be a paragraph's whole text: `hi` passes over `hi there`. With a RegExp,
 * Playwright ignores `exact`.
 */
export const rowOf = (journey: Journey, text: string | RegExp): Locator =>
  streamOf(journey)
    .getByRole('article')
    .filter({ has: journey.page.locator('p').getByText(text, { exact: true }) })

export async function write(journey: Journey, text: string): Promise<void> {
  // Keyboard input goes to whatever has the focus, so the editor is clicked first.
  await editorOf(journey).click()
  await journey.page.keyboard.insertText(text)
  await journey.page.keyboard.press('Enter')
}

/** A conversation that has only just opened still moves, and any scroll closes the menu. */
export async function chooseFromMenuOf(journey: Journey, target: Locator, item: string): Promise<void> {
  const choice = journey.control('menuitem', item)
  const openMenu = async () => {
    await target.click({ button: 'right' })
    // A menu that doesn't show within two seconds gives `false` instead of an error, so the right
    // click can be repeated.
    return choice.waitFor({ timeout: 2000 }).then(
      () => true,
      () => false,
    )
  }
  await eventually(`the menu with ${item}`, openMenu, { limitMs: 40_000 })
  await choice.click()
}
