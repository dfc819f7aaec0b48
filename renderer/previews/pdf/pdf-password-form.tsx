/*
 * Asks for a document's password and hands it to the caller, keeping the typed text only until it
 * is submitted.
 */
import { type SyntheticEvent, useId, useState } from 'react'
import { Button, focusUnlessWriting, Input, Label } from '../../ui/index.ts'
import './pdf-viewer.css'

export function PdfPasswordForm({ onSubmit }: { onSubmit: (password: string) => void }) {
  const fieldId = useId()
  const [password, setPassword] = useState('')

  function submit(event: SyntheticEvent) {
    // Without this the browser would submit the form itself and load the window's page anew.
    event.preventDefault()
    onSubmit(password)
    setPassword('')
  }

  return (
    <form className="vrd-pdf-password" onSubmit={submit}>
      <Label htmlFor={fieldId}>文档打开密码 </Label>
      <Input
        id={fieldId}
        type="password"
        ref={focusUnlessWriting}
        value={password}
        onChange={event => setPassword(event.target.value)}
      />
      <Button type="submit" variant="primary">
        打开
      </Button>
    </form>
  )
}
