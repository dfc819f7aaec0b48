/*
 * Holds the forms for changing the nickname and the password of the signed-in account. Both share
 * one frame, which shows the error and the buttons, and one hook that ties inputs to the store.
 * Typing goes to the store's edit and comes back as the input's value, so nothing typed is kept in
 * the components. Saving calls the store, which closes the dialog when it succeeds.
 */
import type { ChangeEvent, ReactNode } from 'react'
import { useStore } from '../../base/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Field,
  InlineError,
  Input,
} from '../../ui/index.ts'
import { AccountForm } from '../forms/account-form.tsx'
import { CodeInput } from '../forms/code-input.tsx'
import { codeButtonLabel } from '../forms/new-password.ts'
import { NewPasswordInput } from '../forms/new-password-input.tsx'
import { maskPhone } from './account-labels.ts'
import type { AccountPanelStore } from './account-panel-store.ts'

interface DialogProps {
  store: AccountPanelStore
  /** Something runs, and nothing else may begin. */
  locked: boolean
}

/**
 * The input's maxLength counts UTF-16 units, while the store counts code points. Twenty emoji of
 * two units each need the 40, and the store still turns away 21 plain characters.
 */
export function NicknameDialog({ store, locked }: DialogProps) {
  const field = useFields(store)
  return (
    <FormDialog store={store} locked={locked} title="编辑资料" onSave={() => store.saveNickname()}>
      <Field label="用户昵称" help="1 至 20 个字符">
        {control => <Input maxLength={40} autoComplete="nickname" autoFocus {...control} {...field('nickname')} />}
      </Field>
    </FormDialog>
  )
}

/**
 * The phone is used for the code and the new password alike, and is masked only for display. A
 * code can be requested when nothing is running and the cooldown has reached zero, and the
 * button's label reflects both.
 */
export function PasswordDialog({ store, locked, phone }: DialogProps & { phone: string }) {
  const { running, secondsLeft, codeHint } = useStore(store)
  const field = useFields(store)
  return (
    <FormDialog
      store={store}
      locked={locked}
      title="修改密码"
      description={`通过绑定手机 ${maskPhone(phone)} 验证后修改密码。`}
      onSave={() => store.changePassword(phone)}
    >
      <Field label="短信验证码" help={codeHint && <span role="status">{codeHint}</span>}>
        {control => (
          <CodeInput
            autoFocus
            sendLabel={codeButtonLabel(running === 'sms', secondsLeft)}
            canSend={!locked && secondsLeft === 0}
            onSend={() => store.sendResetCode(phone)}
            {...control}
            {...field('code')}
          />
        )}
      </Field>
      <Field label="新密码" help="至少 8 位，不能包含空格">
        {control => <NewPasswordInput {...control} {...field('password')} />}
      </Field>
      <Field label="确认新密码">{control => <NewPasswordInput {...control} {...field('confirmation')} />}</Field>
    </FormDialog>
  )
}

/**
 * Returns a function that gives an input its value and change handler by field name.
 */
function useFields(store: AccountPanelStore) {
  const state = useStore(store)
  return (name: 'nickname' | 'code' | 'password' | 'confirmation') => ({
    value: state[name],
    // The store may alter what was typed, as it strips non-digits from the code, so the input
    // shows the store's version and not the raw text.
    onChange: (event: ChangeEvent<HTMLInputElement>) => store.edit({ [name]: event.target.value }),
  })
}

interface FormDialogProps extends DialogProps {
  title: string
  description?: string
  onSave: () => void
  children: ReactNode
}

/**
 * Cancelling stays possible while a request runs, but it doesn't stop the request: the store deals
 * with the late answer.
 */
function FormDialog({ store, locked, title, description, onSave, children }: FormDialogProps) {
  const { dialog, running, error } = useStore(store)
  // A dialog and its save action share a name, so sending a code ("sms") locks the save button
  // without showing it as saving.
  const saving = running === dialog
  return (
    <Dialog open onOpenChange={() => store.closeDialog()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        <AccountForm busy={locked} onSubmit={onSave}>
          {children}
          {error && <InlineError>{error}</InlineError>}
          <DialogFooter>
            <Button onClick={() => store.closeDialog()}>取消</Button>
            <Button type="submit" variant="primary" loading={saving} disabled={locked}>
              {saving ? '正在保存…' : '保存'}
            </Button>
          </DialogFooter>
        </AccountForm>
      </DialogContent>
    </Dialog>
  )
}
