/*
 * Builds the two replies that can end a question, one with the answers and one for a cancellation.
 * Both carry the same schema tag and the request key, which settle-records.ts compares before it
 * accepts a reply found in the conversation.
 */
import type { HitlAnsweredReply, HitlEndedReply, HitlQuestionRecord } from '../../../common/questions/index.ts'

export const hitlSchema = 'vrd.hitl/v1'

export function answeredReply(
  { key, input, answers }: HitlQuestionRecord,
  submission: Pick<HitlAnsweredReply, 'submissionId' | 'resolutionSource' | 'answeredAt'>,
): HitlAnsweredReply {
  return {
    schema: hitlSchema,
    requestKey: key,
    ...submission,
    answers: input.questions.map(({ id, options }, index) => {
      const answer = answers[index] ?? ''
      // An answer that equals no option's label, such as free text, leaves `optionId` undefined.
      return { questionId: id, answer, optionId: options.find(({ label }) => label === answer)?.id }
    }),
  }
}

export function endedReply(requestKey: string, submissionId: string, cancelledAt: number): HitlEndedReply {
  return {
    schema: hitlSchema,
    requestKey,
    submissionId,
    resolutionSource: 'user_cancelled',
    cancelled: true,
    cancelledAt,
    message:
      'The user ended this question without answering. This does not confirm login, completion of any human action, or permission for the dependent operation.',
  }
}
