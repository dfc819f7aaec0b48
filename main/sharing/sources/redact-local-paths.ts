import { maxShareTitleLength, type ShareDraft, shareLimits } from '../../../common/sharing/index.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

/** A web address is matched too, so that what looks like a path inside it is left alone. */
const addressOrPath =
  /(?:(https?:\/\/)|file:\/\/|(?<![A-Za-z\d])(?:[A-Za-z]:[\\/]|\\\\)|\/(?:Users|home|tmp|private|var|Volumes|Applications)\/)[^\s<>"'`]+/g

export function redactLocalPaths(text: string): string {
  return text.replace(addressOrPath, (run, webScheme) => (webScheme ? run : '[本地路径已隐藏]'))
}

/** The mark can be longer than the path that it hides, and a recipient refuses a title or a note over its limit. */
export const redactedTitle = (title: string) => cutText(redactLocalPaths(title), maxShareTitleLength)

export function redactedWording({ title, note }: ShareDraft): { title: string; note: string } {
  return { title: redactedTitle(title), note: cutText(redactLocalPaths(note), shareLimits.maxNoteLength) }
}
