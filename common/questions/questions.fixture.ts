/*
 * Builds valid questions and records for tests, each of which names only the fields it cares
 * about.
 */
import { type HitlQuestion, type HitlQuestionRecord, recommendedHitlLabels } from './hitl-records.ts'

export function aQuestion(fields: Partial<HitlQuestion> = {}): HitlQuestion {
  const options = [
    { id: 'tpm', label: 'TPM' },
    { id: 'fpkm', label: 'FPKM' },
  ]
  return { id: 'method', title: '用哪种方法标准化？', options, recommendedOptionId: 'tpm', ...fields }
}

export function aHitlRecord(fields: Partial<HitlQuestionRecord> = {}): HitlQuestionRecord {
  // These three are read before the rest because the key and the recommended answers derive from
  // them. An explicit `key` or `answers` still wins, as `fields` is spread last.
  const { turnId = 't1', callId = 'call', input = { purpose: 'decision', questions: [aQuestion()] } } = fields
  return {
    key: `${turnId}:${callId}`,
    turnId,
    callId,
    input,
    revision: 0,
    status: 'waiting_manual',
    answers: recommendedHitlLabels(input),
    interacted: false,
    timeoutSeconds: 60,
    mode: 'manual',
    createdAt: 0,
    ...fields,
  }
}
