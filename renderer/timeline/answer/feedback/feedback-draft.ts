/*
 * Defines what a feedback draft holds and when it may be sent. The draft is a plain record that
 * the store saves and reads back, pictures and any unconfirmed submission included. isComplete is
 * the rule that the submit button goes by, and operationOf applies it again before it turns the
 * draft into the operation to be sent.
 */
import type { AttachmentReference } from '../../../../common/drafts/index.ts'
import type { AnswerFeedbackCategory } from '../../../../common/sharing/index.ts'

export const maxDescriptionLength = 10_000
export const maxImages = 6

export interface FeedbackImage {
  /** Also names its upload, so that a repeated one makes no second attachment. */
  id: string
  name: string
  type: string
  /**
   * Points to the staged copy of the picture, from which both the upload and the full preview are
   * read.
   */
  fileRef: AttachmentReference
  thumbnail: string
  /**
   * Absent until the upload succeeds. A picture with neither this nor an error is waiting or being
   * uploaded.
   */
  attachmentId?: string
  expiresAt?: string
  error?: string
}

/**
 * A copy of the report made at submission, so that a repeated request sends the same content under
 * the same id.
 */
export interface FeedbackOperation {
  id: string
  description: string
  category: AnswerFeedbackCategory
  attachmentIds: string[]
  includeSnapshot: boolean
}

export interface AnswerFeedbackDraft {
  description: string
  category: AnswerFeedbackCategory
  includeSnapshot: boolean
  images: FeedbackImage[]
  /** The submission whose outcome isn't confirmed yet. */
  operation?: FeedbackOperation
}

export const emptyFeedbackDraft: AnswerFeedbackDraft = {
  description: '',
  category: 'unspecified',
  includeSnapshot: true,
  images: [],
}

export const categoryLabels: Record<AnswerFeedbackCategory, string> = {
  unspecified: '请选择问题类型（可选）',
  inaccurate: '回答不准确',
  unhelpful: '没有解决问题',
  format: '格式问题',
  tool: '工具执行问题',
  other: '其他',
}

/** The service counts code points. */
export const cutDescription = (text: string): string => [...text].slice(0, maxDescriptionLength).join('')

export function isComplete({ description, images }: AnswerFeedbackDraft): boolean {
  const length = [...description.trim()].length
  // Blank text doesn't count as a description. Pictures are optional, as every() is true for an
  // empty list, but one that is still uploading or has failed holds the report back.
  return length > 0 && length <= maxDescriptionLength && images.every(image => image.attachmentId)
}

/** Throws the sentence for the user when the draft can't be sent. */
export function operationOf(draft: AnswerFeedbackDraft, id: string, nowMs: number): FeedbackOperation {
  const { description, category, images, includeSnapshot } = draft
  if (!isComplete(draft)) throw new Error('请填写反馈内容，并等待图片上传完成。')
  // A picture whose expiry equals nowMs already counts as expired.
  if (images.some(({ expiresAt = '' }) => Date.parse(expiresAt) <= nowMs)) {
    throw new Error('部分图片已过期，请移除后重新添加。')
  }
  const attachmentIds = images.flatMap(image => image.attachmentId ?? [])
  return { id, description: description.trim(), category, attachmentIds, includeSnapshot }
}
