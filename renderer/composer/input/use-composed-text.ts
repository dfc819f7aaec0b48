import { type ChangeEvent, useState } from 'react'

/**
 * A message is still in the field while it is being sent, and goes from there once it is. Taken away while an input
 * method composes the word behind it, it would leave the letters of that word, so the field keeps it for so long.
 */
export function useComposedText(text: string, onText: (text: string) => void) {
  const [composed, setComposed] = useState<string>()
  const value = text && composed?.endsWith(text) ? composed : text

  return {
    value,
    onChange({ target, nativeEvent }: ChangeEvent<HTMLTextAreaElement>) {
      const isComposing = nativeEvent instanceof InputEvent && nativeEvent.isComposing
      setComposed(isComposing ? target.value : undefined)
      onText(target.value.slice(value.length - text.length))
    },
    onCompositionEnd: () => setComposed(undefined),
  }
}
