/*
 * Renders the staff's table of activity codes from what ActivityCodes lists, oldest first.
 */
import { type Html, html, section, table } from '../developers/html.ts'
import type { ActivityCodes } from './activity-codes.ts'

export function activityCodeSection({ activityCodes }: { activityCodes: ActivityCodes }): Html {
  // The cells have to follow the order of the headings below. Of the reward, just its type is
  // shown.
  const rows = activityCodes
    .list()
    .map(({ name, reward, remaining, code }) => [name, reward.type, remaining, html`<samp>${code}</samp>`])
  const note = 'Each can be claimed once by an account, under "Invitations and rewards" in the account menu.'
  return section('Activity codes', note, table(['Campaign', 'Reward', 'Left', 'Code'], rows))
}
