import { newPasswordPattern, smsCodePattern } from '../../../common/account/index.ts'

/** What it takes to set another password, signed in or not. */
export interface NewPassword {
  code: string
  password: string
  confirmation: string
}

export const emptyNewPassword: NewPassword = { code: '', password: '', confirmation: '' }

/** In place of the field's `maxLength`, which would count the blanks before a pasted code and cut its last digits. */
export function cutCode(text: string): string {
  return text.trim().slice(0, 6)
}

export function newPasswordProblem({ code, password, confirmation }: NewPassword): string | undefined {
  if (!smsCodePattern.test(code.trim())) return '请输入六位短信验证码。'
  if (!newPasswordPattern.test(password)) return '密码至少 8 位，不能包含空格。'
  if (password !== confirmation) return '两次输入的密码不一致。'
  return undefined
}

export function codeButtonLabel(sending: boolean, secondsLeft: number): string {
  if (sending) return '正在发送…'
  return secondsLeft > 0 ? `${secondsLeft} 秒后重试` : '获取验证码'
}
