/*
 * Gives an account a short past exchange to look at, with a fixed colleague who is enrolled under
 * a newly made password.
 */
import { type EnrolmentDependencies, enrol } from '../account/enrolment.ts'
import { dayMs, minuteMs } from '../store/durations.ts'
import { newSecret } from '../store/tokens.ts'
import type { Conversations } from './conversations.ts'

interface SampleDependencies extends EnrolmentDependencies {
  conversations: Conversations
  now(): number
}

const colleague = { phone: '13800000099', nickname: '周远', avatarId: 'lab-v1-08' }

/** A colleague, and yesterday's conversation with them. */
export function addCollaborationSamples(dependencies: SampleDependencies, accountId: number): void {
  const { conversations, now } = dependencies
  const colleagueId = enrol(dependencies, { ...colleague, password: newSecret() }).id
  const talk = conversations.openDirect(accountId, colleagueId)
  // One reading of the clock dates both messages, so the reply falls exactly three minutes after
  // the colleague's text.
  const talkedAt = now() - dayMs
  conversations.send(talk, colleagueId, '生长曲线测完了，OD600 的表放在项目文件夹里。', talkedAt)
  conversations.send(talk, accountId, '收到，我先画张图看看。', talkedAt + 3 * minuteMs)
  // Without this, the colleague's message would count as unread for the account.
  conversations.markRead(talk, accountId)
}
