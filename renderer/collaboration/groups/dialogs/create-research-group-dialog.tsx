/*
 * Asks for a group's name and members, creates the group, and reports its id before closing. The
 * typed name and the chosen ids live in the dialog itself, so a choice survives when a search
 * removes that person from the list. `useAttempt` supplies the pending state and the error text,
 * and its signal tells whether the dialog is still there when the answer comes.
 */
import { type SubmitEvent, useState } from 'react'
import { useAttempt } from '../../../base/index.ts'
import { useMessages } from '../../../i18n/index.ts'
import { Button, DialogFooter, Field, InlineError, Input } from '../../../ui/index.ts'
import { CollaborationApi } from '../../service/collaboration-api.ts'
import { failedActionText } from '../../service/failures.ts'
import { OperationKeys } from '../../service/operation-keys.ts'
import { CandidateList } from './candidate-list.tsx'
import { GroupDialog } from './group-dialog.tsx'
import { PersonChoice } from './person-choice.tsx'

interface CreateResearchGroupDialogProps {
  onCreated: (groupId: string) => void
  onClose: () => void
}

export function CreateResearchGroupDialog({ onCreated, onClose }: CreateResearchGroupDialogProps) {
  const { translate } = useMessages('collaboration')
  const [text, setText] = useState('')
  const [chosen, setChosen] = useState<string[]>([])
  // Created once and kept across renders, so that submitting again after a failure can use the
  // same key for the same name and members.
  const [keys] = useState(() => new OperationKeys('research-group'))
  const { pending, error, attempt } = useAttempt(translate('group.createFailed'), failedActionText)
  const name = text.trim()

  function submit(event: SubmitEvent): void {
    event.preventDefault()
    // `required` accepts a name of spaces alone, but trimming leaves it empty and it is stopped
    // here.
    if (!name) return
    void attempt(async signal => {
      // The ids sent are friendship ids, as handed to `PersonChoice` below, not the principal ids
      // by which `CandidateList` leaves out members.
      const group = await keys.send([name, chosen], key => CollaborationApi.createResearchGroup(name, chosen, { key }))
      // The user has closed this dialog, and may be writing in the next one.
      if (signal.aborted) return
      onCreated(group.group_id)
      onClose()
    })
  }

  return (
    <GroupDialog title={translate('group.create')} onClose={onClose}>
      <form className="collaboration-dialog-form" onSubmit={submit}>
        <Field label={translate('group.name')}>
          {control => (
            <Input
              {...control}
              autoFocus
              required
              maxLength={120}
              placeholder={translate('group.namePlaceholder')}
              value={text}
              onChange={event => setText(event.target.value)}
            />
          )}
        </Field>
        <section className="collaboration-dialog-section">
          <h3>{translate('group.chooseMembers')}</h3>
          <CandidateList>
            {({ friendship_id: id, display_name }) => (
              <PersonChoice key={id} id={id} name={display_name} chosen={chosen} onChange={setChosen} />
            )}
          </CandidateList>
        </section>
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          <small>{translate('group.selectedMembers', { count: chosen.length })}</small>
          <Button onClick={onClose}>{translate('group.cancel')}</Button>
          <Button type="submit" variant="primary" disabled={!name} loading={pending}>
            {translate(pending ? 'group.creating' : 'group.createAction')}
          </Button>
        </DialogFooter>
      </form>
    </GroupDialog>
  )
}
