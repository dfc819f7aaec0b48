/*
 * Builds the `AnswerSource` for one selected answer of an open session: its full text, a bounded
 * snapshot of question and answer, and the references that tie them to device, session, thread and
 * turn. The lookups come first and each throws an error of its own, so nothing is hashed for an
 * answer that is gone or has changed. The hashes cover the whole text, while the snapshot may hold
 * only its beginning.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { AnswerSelection, AnswerSource } from '../../../common/sharing/index.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { sourceRevision } from '../sources/captures.ts'
import { findAnswer, findOpenSession, type SessionView } from '../sources/session-view.ts'

export const answerUnavailable = (message: string) => new DesktopError('ANSWER_UNAVAILABLE', message)

const joined = (items: { text: string }[]) => items.map(({ text }) => text).join('\n\n')

export function buildAnswerSource(
  view: SessionView,
  sessionId: string,
  selection: AnswerSelection,
  deviceId: string,
): AnswerSource {
  const { turnId, itemIds } = selection
  const session = findOpenSession(view, sessionId)
  if (!session) throw answerUnavailable('请重新打开对应回答。')
  const found = findAnswer(session, selection)
  if (!found) throw new DesktopError('ANSWER_CHANGED', '回答内容已变化，请重新打开。')
  const { turn, answers } = found
  if (!answers.every(({ id }) => id.startsWith(`${turnId}:`)))
    throw answerUnavailable('回答消息标识无效，请重新打开会话。')
  // The check above makes this slice sound. With the turn `t2`, `t2:6` becomes `6`; an id without
  // the prefix would lose characters of its own.
  const items = answers.map(({ id, text }) => ({ id: id.slice(turnId.length + 1), sha256: sha256Hex(text) }))
  const text = joined(answers)
  return {
    key: sourceRevision([deviceId, sessionId, session.threadId, turnId, items]),
    answer: {
      source: 'vrd',
      origin_device_id: deviceId,
      session_id: sessionId,
      thread_id: session.threadId,
      turn_id: turnId,
      items,
      revision: sourceRevision(items),
      project_name: cutText(session.projectName, 240),
      session_name: cutText(session.name, 240),
      terminal_status: turn.status,
    },
    snapshot: snapshotOf(joined(turn.items.filter(({ type }) => type === 'userMessage')), text),
    text,
    itemIds,
  }
}

function snapshotOf(wholeQuestion: string, wholeAnswer: string): AnswerSource['snapshot'] {
  // The limits count UTF-8 bytes, not characters: Chinese text, at three bytes a character, is cut
  // after 21,845 characters.
  const question = cutUtf8(wholeQuestion, 64 * KiB)
  const answer = cutUtf8(wholeAnswer, 192 * KiB)
  return { question, answer, truncated: question !== wholeQuestion || answer !== wholeAnswer }
}

/** The encoder stops before a character that doesn't fit whole. */
function cutUtf8(text: string, maxBytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read)
}
