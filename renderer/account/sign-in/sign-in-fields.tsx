/*
 * Renders the inputs of the sign-in card for both modes. Values come from the SignInStore through
 * useStore, and edits go back through store.edit, which updates the state that is read here.
 * Registration adds a code input and an invitation, while signing in shows the remember box and
 * the way to a password reset instead. What was typed is checked in the store, when a code is
 * asked for or the form is submitted, not on each keystroke.
 */
import type { ChangeEvent } from 'react'
import { useGuardedNavigate, useStore } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, Checkbox, Input, Label } from '../../ui/index.ts'
import { CodeInput } from '../forms/code-input.tsx'
import type { SignInStore } from './sign-in-store.ts'

export function SignInFields({ store }: { store: SignInStore }) {
  const { translate } = useMessages('auth')
  const state = useStore(store)
  const { sendingCode, secondsLeft } = state
  const registering = state.mode === 'registration'

  // The name is both the key read from the state and the key written back. The invitation puts its
  // own placeholder after this spread, so that placeholder wins while aria-label keeps the label.
  const field = (name: 'phone' | 'code' | 'password' | 'invitation', label: string) => ({
    value: state[name],
    placeholder: label,
    'aria-label': label,
    disabled: state.busy,
    onChange: (event: ChangeEvent<HTMLInputElement>) => store.edit({ [name]: event.target.value }),
  })

  // Sending outranks the countdown: with secondsLeft at 42 the label is retryAfter with 42, and at
  // 0 it is sendCode. The canSend prop rests on the same two values, so label and button agree.
  function codeButtonLabel() {
    if (sendingCode) return translate('sendingCode')
    return secondsLeft > 0 ? translate('retryAfter', { seconds: secondsLeft }) : translate('sendCode')
  }

  // React applies autoFocus when an input mounts, so typing the first digit of the phone number
  // doesn't move the focus to the password. A remembered number sends the focus straight to the
  // password.
  return (
    <>
      <Input
        type="tel"
        autoComplete="username"
        autoFocus={state.phone === ''}
        {...field('phone', translate('phonePlaceholder'))}
      />
      {registering && (
        <CodeInput
          sendLabel={codeButtonLabel()}
          canSend={!sendingCode && secondsLeft === 0}
          onSend={() => store.sendRegistrationCode()}
          {...field('code', translate('codePlaceholder'))}
        />
      )}
      <Input
        type="password"
        autoComplete={registering ? 'new-password' : 'current-password'}
        autoFocus={state.phone !== ''}
        {...field('password', translate('passwordPlaceholder'))}
      />
      {registering ? (
        <Label className="vrd-sign-in-invitation">
          <small>{translate('referralCode')}</small>
          <Input
            autoComplete="off"
            maxLength={32}
            {...field('invitation', translate('referralCode'))}
            placeholder={translate('referralCodePlaceholder')}
          />
        </Label>
      ) : (
        <SignInOptions store={store} />
      )}
    </>
  )
}

function SignInOptions({ store }: { store: SignInStore }) {
  const { translate } = useMessages('auth')
  const { remember, busy } = useStore(store)
  const navigate = useGuardedNavigate()
  return (
    <div className="vrd-sign-in-options">
      <Label>
        <Checkbox checked={remember} disabled={busy} onCheckedChange={checked => store.setRemember(checked)} />
        {translate('rememberAccount')}
      </Label>
      <Button variant="ghost" size="sm" disabled={busy} onClick={() => navigate('/reset-password')}>
        {translate('forgotPassword')}
      </Button>
    </div>
  )
}
