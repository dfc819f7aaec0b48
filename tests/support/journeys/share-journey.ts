/*
 * Sends shared content from the picker and reads it back from its card in a conversation. Sending
 * and closing both wait until their dialog is gone, so the next step doesn't meet it.
 */
import type { Locator } from 'playwright-core'
import type { Journey } from './journey.ts'
import { streamOf } from './messenger-journey.ts'

export const pickerOf = (journey: Journey): Locator => journey.control('dialog', '发送给')

const viewerOf = (journey: Journey): Locator => journey.control('dialog', '分享内容')

/** Each as its check box names it, such as `好友：苏禾`. */
export async function tickRecipients(journey: Journey, ...recipients: string[]): Promise<void> {
  // A click toggles, so a recipient who is ticked already would be unticked.
  for (const recipient of recipients) await journey.control('checkbox', `选择${recipient}`).click()
}

export async function sendShare(journey: Journey, title?: string): Promise<void> {
  // Without a title, the field keeps what it holds.
  if (title) await journey.control('textbox', '分享标题').fill(title)
  // The label carries a count, as in `发送给 2 个`, and any number matches.
  await journey.control('button', /^发送给 \d+ 个$/).click()
  await pickerOf(journey).waitFor({ state: 'detached' })
}

/** From its card in the open conversation. */
export async function openShare(journey: Journey, title: string): Promise<Locator> {
  await streamOf(journey)
    .getByRole('button', { name: `${title} 分享内容`, exact: true })
    .click()
  // Returned without waiting for the dialog to appear; the caller's first use does that.
  return viewerOf(journey)
}

export async function closeShare(journey: Journey): Promise<void> {
  await journey.control('button', '关闭分享内容').click()
  await viewerOf(journey).waitFor({ state: 'detached' })
}
