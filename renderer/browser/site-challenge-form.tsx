/*
 * Asks the user what a website wants to know, such as a login, a text, a permission or a
 * certificate, and hands back one answer. ChallengeFields chooses the inputs by the challenge's
 * kind, and submit collects them by name from the form's data. The inputs keep their own values,
 * so nothing is held in React state. Cancelling answers too, with accepted set to false.
 */
import type { FormEvent } from 'react'
import type { SiteAnswer, SiteChallenge } from '../../common/browser/index.ts'
import {
  Button,
  DialogFooter,
  DialogHeader,
  Field,
  focusUnlessWriting,
  Input,
  keepComposingEnter,
  NativeSelect,
} from '../ui/index.ts'

interface SiteChallengeFormProps {
  challenge: SiteChallenge
  onAnswer: (answer: SiteAnswer) => void
}

/** It stands where the page would, and holds up only the browser: no website may lock the whole window. */
export function SiteChallengeForm({ challenge, onAnswer }: SiteChallengeFormProps) {
  // A certificate request without options disables the submit button, which leaves cancelling as
  // its only answer.
  const { kind, origin, message, options } = challenge

  // Every kind gets the same shape of answer. Fields that the form doesn't have become empty
  // strings, and a missing choice becomes 0, since Number('') is 0; the receiver must therefore go
  // by the challenge's kind.
  function submit(event: FormEvent<HTMLFormElement>) {
    event.preventDefault()
    const fields = new FormData(event.currentTarget)
    const text = (name: string) => String(fields.get(name) ?? '')
    const choice = Number(text('choice'))
    onAnswer({ accepted: true, value: text('value'), username: text('username'), password: text('password'), choice })
  }

  return (
    <div className="vrd-site-challenge">
      <div className="vrd-modal" role="dialog" aria-modal="true" aria-label="网站请求">
        <form onSubmit={submit} onKeyDown={keepComposingEnter}>
          <DialogHeader>
            <h2 data-slot="dialog-title">{origin}</h2>
            <p>{message}</p>
          </DialogHeader>
          <ChallengeFields challenge={challenge} />
          <DialogFooter>
            <Button variant="secondary" onClick={() => onAnswer({ accepted: false })}>
              取消
            </Button>
            <Button type="submit" variant="primary" disabled={kind === 'certificate' && !options?.length}>
              {kind === 'permission' ? '允许' : '确定'}
            </Button>
          </DialogFooter>
        </form>
      </div>
    </div>
  )
}

/**
 * The names of the inputs have to match those that submit reads. An option's value is its position
 * in the list, so picking the second certificate submits "1" and answers with choice 1.
 */
function ChallengeFields({ challenge: { kind, defaultValue, options = [] } }: { challenge: SiteChallenge }) {
  if (kind === 'login') {
    return (
      <>
        <Field label="用户名">
          {control => <Input {...control} ref={focusUnlessWriting} name="username" autoComplete="off" />}
        </Field>
        <Field label="密码">
          {control => <Input {...control} name="password" type="password" autoComplete="off" />}
        </Field>
      </>
    )
  }
  // The default value fills the field only when it mounts. A following question gets its own
  // because the parent keys the form by the challenge's id.
  if (kind === 'prompt') {
    return (
      <Field label="输入">
        {control => <Input {...control} ref={focusUnlessWriting} name="value" defaultValue={defaultValue} />}
      </Field>
    )
  }
  // Other kinds, such as a permission, need just the message and the buttons.
  if (kind !== 'certificate') return null
  return (
    <Field label="证书">
      {control => (
        <NativeSelect {...control} name="choice">
          {[...options.entries()].map(([position, label]) => (
            <option key={position} value={position}>
              {label}
            </option>
          ))}
        </NativeSelect>
      )}
    </Field>
  )
}
