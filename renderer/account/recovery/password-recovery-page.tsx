/*
 * Draws the password recovery page: a form for phone, SMS code and new password, then a
 * confirmation with the way back to login. The page owns a `PasswordRecoveryStore`, and
 * `RecoveryForm` reads and edits the same one, so the typed values, countdown and outcome live in
 * a single place. Sending a code and resetting the password both go through `store.request`, which
 * does the validation. When the store reports `done`, the form gives way to the confirmation.
 */
import type { ChangeEvent } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Field, Icon, Input, Notice } from '../../ui/index.ts'
import { AccountForm } from '../forms/account-form.tsx'
import { CodeInput } from '../forms/code-input.tsx'
import { Entrance } from '../forms/entrance.tsx'
import { codeButtonLabel } from '../forms/new-password.ts'
import { NewPasswordInput } from '../forms/new-password-input.tsx'
import { PasswordRecoveryStore, type RecoveryFields } from './password-recovery-store.ts'
import './password-recovery.css'

export function PasswordRecoveryPage({ onLogin }: { onLogin: () => void }) {
  // The desktop API is passed in rather than read by the store, which lets a test supply its own.
  const store = useOwnedStore(() => new PasswordRecoveryStore(window.desktop))
  const { running, done, error, message } = useStore(store)
  // `done` switches the whole page: the heading changes, the form and the upper back button go,
  // and a focused login button appears. Before that, the upper button is disabled while a request
  // runs, so the user cannot leave through it halfway. The error and the message sit outside the
  // form, which is how the success message outlives it.
  return (
    <Entrance
      picture={{ src: '/brand/pim.png', alt: '', size: 72 }}
      brand="Morvane · Virelo"
      heading={
        <>
          找回密码，
          <br />
          继续你的研究。
        </>
      }
      tagline="验证手机号，重新设置登录密码"
    >
      {!done && (
        <Button variant="ghost" size="sm" className="vrd-recovery-back" disabled={Boolean(running)} onClick={onLogin}>
          <Icon name="ArrowLeft" size={14} />
          返回登录
        </Button>
      )}
      <header>
        <h2>{done ? '密码已更新' : '找回密码'}</h2>
        <small>{done ? '使用新密码，继续你的科研工作。' : '输入手机号，获取验证码以重置密码。'}</small>
      </header>
      {!done && <RecoveryForm store={store} />}
      {error && <Notice role="alert">{error}</Notice>}
      {message && (
        <Notice tone="success" icon="CircleCheck">
          {message}
        </Notice>
      )}
      {done && (
        <Button variant="primary" autoFocus onClick={onLogin}>
          返回登录
        </Button>
      )}
    </Entrance>
  )
}

/**
 * Submitting the form means a reset; the code button asks for an SMS instead. Neither checks the
 * fields here, as the store refuses bad input and sets the error that the page displays.
 */
function RecoveryForm({ store }: { store: PasswordRecoveryStore }) {
  const state = useStore(store)
  const { running, secondsLeft } = state
  // Either action locks all the fields, so the values cannot be edited while a request is on its
  // way.
  const busy = running !== undefined

  // Gives the four inputs the same wiring. It is spread after `control`, so its props win over any
  // of the same name.
  const field = (name: keyof RecoveryFields, placeholder: string) => ({
    value: state[name],
    placeholder,
    disabled: busy,
    // Sends just the field that changed: typing `1` into an empty phone field calls `edit({ phone:
    // '1' })`. The input then shows what the store kept, which for the code may be shorter than
    // what was typed.
    onChange: (event: ChangeEvent<HTMLInputElement>) => store.edit({ [name]: event.target.value }),
  })

  // The code button opens again once `secondsLeft` is 0. `running` tells the two actions apart, so
  // a code being sent changes that button's label while the submit button shows its loading state
  // for a reset alone.
  return (
    <AccountForm aria-label="找回密码" busy={busy} onSubmit={() => store.request('reset')}>
      <Field label="手机号">
        {control => (
          <Input
            type="tel"
            autoComplete="tel"
            maxLength={16}
            autoFocus
            {...control}
            {...field('phone', '输入绑定的手机号')}
          />
        )}
      </Field>
      <Field label="短信验证码">
        {control => (
          <CodeInput
            sendLabel={codeButtonLabel(running === 'sms', secondsLeft)}
            canSend={secondsLeft === 0}
            onSend={() => store.request('sms')}
            {...control}
            {...field('code', '六位验证码')}
          />
        )}
      </Field>
      <Field label="新密码">
        {control => <NewPasswordInput {...control} {...field('password', '至少 8 位，不含空格')} />}
      </Field>
      <Field label="确认新密码">
        {control => <NewPasswordInput {...control} {...field('confirmation', '再次输入新密码')} />}
      </Field>
      <Button
        type="submit"
        variant="primary"
        className="vrd-recovery-submit"
        disabled={busy}
        loading={running === 'reset'}
      >
        {running === 'reset' ? '正在重置…' : '重置密码'}
      </Button>
    </AccountForm>
  )
}
