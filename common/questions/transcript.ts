/*
 * Lists what the user said in a conversation, in the order of its items. A tool question's entry
 * comes from its record, and an asynchronous question's from the message that answered it, which
 * then isn't listed again. Other user messages pass through as they are, and remaining items yield
 * nothing.
 */
import type { MessageAttachment, MessageImage } from '../files/index.ts'
import { asyncAnswerMessages, type QuestionInteractions, type TranscriptItem } from './async-answers.ts'
import type { HitlQuestionRecord, HitlResolutionSource } from './hitl-records.ts'

/** Something that the user said: a message, or the answers to a set of questions. */
export interface TranscriptEntry {
  /** The message's item id, or `hitl:` and the id of the item that asked. */
  id: string
  /** What the window scrolls to. */
  anchorId: string
  /** Of the question's record, else 0. */
  revision: number
  kind: 'message' | 'hitl'
  text: string
  attachments?: MessageAttachment[]
  images?: MessageImage[]
}

/**
 * Index 0 gives 一 and index 9 gives 十; index 10 has no entry, so the summary writes 11.
 */
const ordinals = [...'一二三四五六七八九十']

const defaultNotes: Partial<Record<HitlResolutionSource, string>> = {
  plan_default: '计划已采用默认选项',
  timeout_recommended: '已自动采用推荐项',
}

export function decisionSummary(questions: readonly { secret?: boolean }[], answers: readonly string[]): string {
  // A secret answer is replaced by a fixed text whether or not it was already blanked.
  return questions
    .map(({ secret }, index) => `决策${ordinals[index] ?? index + 1}：${secret ? '已填写' : (answers[index] ?? '')}`)
    .join('\n')
}

/** Empty unless the question is answered. */
function hitlRecordText({ status, input, answers }: HitlQuestionRecord): string {
  return status === 'answered' ? decisionSummary(input.questions, answers) : ''
}

export function hitlTranscriptEntries(
  items: readonly TranscriptItem[],
  interactions: QuestionInteractions | undefined,
): TranscriptEntry[] {
  const answerMessages = asyncAnswerMessages(items, interactions)
  // The map leads from a message's id to the id of the item that asked, so its values are the
  // answered items.
  const answeredItems = new Set(answerMessages.values())

  return items.flatMap(item => {
    if (item.type === 'hitl') {
      const record = interactions?.hitl?.[item.id]
      return record?.status === 'answered' ? answerEntry(record.key, record.revision, textWithSource(record)) : []
    }
    if (answeredItems.has(item.id)) {
      const answers = interactions?.answers[item.id]?.answers ?? []
      // The entry stands where the question was asked, not where the reply was sent. Its revision
      // is 0, since no question record backs it.
      return answerEntry(item.id, 0, decisionSummary(item.questions ?? [], answers))
    }
    return item.type === 'userMessage' && !answerMessages.has(item.id) ? messageEntry(item) : []
  })
}

function textWithSource(record: HitlQuestionRecord): string {
  // Only defaults carry a note. With `user`, or no source at all, the summary stands alone.
  const note = record.resolutionSource && defaultNotes[record.resolutionSource]
  return note ? `${note}\n\n${hitlRecordText(record)}` : hitlRecordText(record)
}

function answerEntry(itemId: string, revision: number, text: string): TranscriptEntry {
  const id = `hitl:${itemId}`
  return { id, anchorId: id, revision, kind: 'hitl', text }
}

function messageEntry({ id, text, attachments, images }: TranscriptItem): TranscriptEntry {
  // Absent media add no key at all, instead of one that holds undefined.
  const media = { ...(attachments && { attachments }), ...(images && { images }) }
  return { id, anchorId: id, revision: 0, kind: 'message', text, ...media }
}
