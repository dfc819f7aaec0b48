import { type ComponentProps, useRef } from 'react'
import { Button, Input } from '../../ui/index.ts'

interface CodeInputProps extends ComponentProps<typeof Input> {
  sendLabel: string
  canSend: boolean
  onSend: () => void
}

/** The field for an SMS code, with the button that asks for one. */
export function CodeInput({ sendLabel, canSend, onSend, ...attributes }: CodeInputProps) {
  const input = useRef<HTMLInputElement>(null)

  function send() {
    // The button is about to be disabled for a minute, and the code is what gets typed next.
    input.current?.focus()
    onSend()
  }

  return (
    <div className="vrd-code-input">
      <Input ref={input} inputMode="numeric" autoComplete="one-time-code" {...attributes} />
      <Button disabled={!canSend || attributes.disabled} onClick={send}>
        {sendLabel}
      </Button>
    </div>
  )
}
