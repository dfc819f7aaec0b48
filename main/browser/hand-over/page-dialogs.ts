/*
 * Turns page dialogs into questions to the user, at most five in ten seconds for each tab, and
 * declines the rest with a notice.
 */
import { isBrowsableUrl, originLabel } from '../../../common/browser/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import type { GuestRules } from '../../../shell/index.ts'
import type { AccountBrowser } from '../account-browser.ts'
import type { BrowserTab } from '../tabs/browser-tab.ts'

const dialogLimit = 5
const dialogWindowMs = 10_000
const longestText = 4000

/** Makes a page's `alert`, `confirm` and `prompt` questions of its task, which hand the tab to the user. */
export function pageDialogRule(browser: AccountBrowser): NonNullable<GuestRules['answerDialog']> {
  const shownAt = new WeakMap<BrowserTab, number[]>()

  function countDialog(tab: BrowserTab): boolean {
    const now = browser.dependencies.clock.now()
    // The absolute distance also drops times far in the future, which a clock set back would leave
    // behind to block the tab.
    const recent = (shownAt.get(tab) ?? []).filter(time => Math.abs(now - time) < dialogWindowMs)
    const isAllowed = recent.length < dialogLimit
    // Refused dialogs are not recorded, so persistent asking does not extend the block.
    if (isAllowed) shownAt.set(tab, [...recent, now])
    else browser.notify(tab.task, '网站对话框过于频繁，已暂停本次请求。')
    return isAllowed
  }

  return async ({ kind, url, message, defaultValue }, guest, signal) => {
    const tab = browser.isValid() ? browser.tabs.identify(guest) : undefined
    // Counting comes last because it uses up the allowance; a dialog from an unsuitable address
    // costs nothing.
    if (!tab || !isBrowsableUrl(url) || !countDialog(tab)) return { accepted: false }
    const texts = { message: cutText(message, longestText), defaultValue: cutText(defaultValue, longestText) }
    const answer = await browser.questions.ask(tab, { kind, origin: originLabel(url), ...texts }, signal)
    // No answer counts as declined, with an empty value.
    return { accepted: answer?.accepted ?? false, value: answer?.value ?? '' }
  }
}
