/*
 * Asks for the name of a new label and has the store create it. The store answers a failure with a
 * falsy result, which submit turns into a thrown error, so that the attempt can show its text at
 * the field. The dialog doesn't call onClose after a success; here that serves only the closing by
 * the user.
 */
import { type FormEvent, useState } from 'react'
import { useAttempt } from '../../../base/index.ts'
import { Button, DialogFooter, Field, Input } from '../../../ui/index.ts'
import type { LiteratureStore } from '../literature-store.ts'
import { type LabelKind, labelWords } from '../records.ts'
import { LiteratureDialog } from './literature-dialog.tsx'

interface NewLabelDialogProps {
  store: LiteratureStore
  kind: LabelKind
  onClose: () => void
}

export function NewLabelDialog({ store, kind, onClose }: NewLabelDialogProps) {
  const [name, setName] = useState('')
  const { pending, error, attempt } = useAttempt('保存失败')

  function submit(event: FormEvent) {
    event.preventDefault()
    // The store's error is read after the await, so it is the text this creation has left there,
    // not an earlier one.
    void attempt(async () => {
      // The page's own error line lies behind this dialog.
      if (!(await store.createLabel(kind, name))) throw new Error(store.state.error)
    })
  }

  return (
    <LiteratureDialog title={labelWords[kind].create} onClose={onClose}>
      <form onSubmit={submit}>
        <Field label="名称" error={error}>
          {control => (
            <Input
              {...control}
              autoFocus
              required
              maxLength={128}
              value={name}
              onChange={event => setName(event.target.value)}
            />
          )}
        </Field>
        <DialogFooter>
          <Button type="submit" variant="primary" disabled={pending}>
            保存
          </Button>
        </DialogFooter>
      </form>
    </LiteratureDialog>
  )
}
