import type { EditorState } from '@tiptap/pm/state'

/** What stands between an "@" and the cursor. */
export interface MentionQuery {
  from: number
  to: number
  text: string
}

/** Stands for a token or a line break, which is one position wide as well. */
const objectMark = '\ufffc'

export function mentionQueryAt({ selection: { empty, $from } }: EditorState): MentionQuery | undefined {
  if (!empty) return undefined
  const text = queryAtEnd($from.parent.textBetween(0, $from.parentOffset, undefined, objectMark))
  return text === undefined ? undefined : { from: $from.pos - text.length - 1, to: $from.pos, text }
}

export function queryAtEnd(text: string): string | undefined {
  return /(?:^|[\s(（])@([^\s@\ufffc]{0,80})$/.exec(text)?.[1]
}
