/*
 * Turns a user's message into the parts that the runtime takes, and checks them against the chosen
 * model. The first function validates the text, resolves the attachments and refuses a message
 * with nothing in it. The second needs the finished parts, since it looks among them for pictures.
 * Both throw before anything is sent.
 */
import { maxMessageLength, type TurnInput } from '../../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../../common/errors/index.ts'
import type { InputPart } from '../../../../common/runtime/index.ts'
import { mapAgentEffort } from '../../../../common/settings/index.ts'
import { isTextBetween } from '../../../../lib/pure/records.ts'
import type { StagedEntry } from '../../../files/index.ts'
import type { ModelSettings } from '../../launch/model-settings.ts'
import { attachmentMarker } from '../../messages/attachment-copies.ts'

const refusals = {
  start: { tooLong: '请输入 1–50000 字符的任务。', empty: '请输入任务或添加图片/附件。' },
  steer: { tooLong: '消息过长。', empty: '请输入消息。' },
}

const textPart = (text: string): InputPart => ({ type: 'text', text, text_elements: [] })

/** A picture goes to the model. Of any other file it gets the path of a copy. */
export function inputPartsOf(
  { text, attachments }: TurnInput,
  use: keyof typeof refusals,
  resolve: (ids: string[]) => StagedEntry[],
): InputPart[] {
  // Zero length passes here, because attachments alone make a message. The check for no parts
  // comes below.
  if (!isTextBetween(text, 0, maxMessageLength)) throw invalidInput(refusals[use].tooLong)
  const files = resolve(attachments).map(
    ({ record, path }): InputPart =>
      record.kind === 'image' ? { type: 'localImage', path } : textPart(attachmentMarker(record.name, path)),
  )
  // Blank text is dropped, but other text keeps its outer spaces. A text with one picture gives
  // two parts, the text first.
  const parts = text.trim() ? [textPart(text), ...files] : files
  if (parts.length === 0) throw invalidInput(refusals[use].empty)
  return parts
}

/** Returns the effort that the runtime is told. An endpoint of the user's own gets none. */
export function checkModelFits(settings: ModelSettings, effort: unknown, parts: InputPart[]): string | undefined {
  const modelEffort = settings.transport === 'direct' ? undefined : mapAgentEffort(effort)
  // Compared with false on purpose: a model that lists no efforts gives undefined and is let
  // through. The same holds for the input modalities below.
  if (modelEffort && settings.reasoningEfforts?.includes(modelEffort) === false) {
    throw new DesktopError('MODEL_EFFORT_UNAVAILABLE', '所选模型不支持当前推理强度，请调整后重试。')
  }
  if (
    settings.capabilities?.inputModalities?.includes('image') === false &&
    parts.some(({ type }) => type === 'localImage')
  ) {
    throw new DesktopError('MODEL_IMAGE_UNAVAILABLE', '所选模型不支持图片输入，请选择支持图片的模型。')
  }
  return modelEffort
}
