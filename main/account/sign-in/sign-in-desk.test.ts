/*
 * Drives the sign-in desk and the registration materials against a scripted service and checks
 * both the refusals and the requests that were sent. A case sets the service's answers where it
 * needs them, then calls the desk. failureOf turns a rejection into its code and message, or 'no
 * failure', so that it can be compared as text. The cooldown case runs on a clock that the test
 * moves itself.
 */
import { expect, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { anAccount, anna, aSignedInAccount, boris, failureOf, origin, ownTheClock } from '../account.fixture.ts'
import { json } from '../scripted-service.fixture.ts'

const registration = {
  ...boris,
  code: '123456',
  agreements_accepted: true,
  agreement_versions: { user_service: '3', privacy: '2' },
}
const reset = { action: 'reset', phone: anna.phone, code: '123456', new_password: 'a-new-password' }
const submitted = () => ({ status: 'submitted' })

// Each row replaces one field of a valid registration, and the message shows which check stopped
// it. The checks run in order: a phone such as '+4930123456' passes the sign-in check and fails
// only the stricter one for registration.
test.each([
  [{ phone: '123456' }, '请填写有效的手机号和密码。'],
  [{ phone: 13800000002 }, '请填写有效的手机号和密码。'],
  [{ password: 'x'.repeat(513) }, '请填写有效的手机号和密码。'],
  [{ phone: '+4930123456' }, '请填写有效手机号、六位验证码和至少八位无空格密码。'],
  [{ password: 'with a space' }, '请填写有效手机号、六位验证码和至少八位无空格密码。'],
  [{ code: '12345' }, '请填写有效手机号、六位验证码和至少八位无空格密码。'],
  [{ agreements_accepted: 'true' }, '请阅读并同意当前用户服务协议和隐私政策。'],
  [{ agreement_versions: { user_service: '3' } }, '请阅读并同意当前用户服务协议和隐私政策。'],
  [{ referral_code: 'ABCD-2345-EFGH-6789-JKLM-NPQR' }, '你填写的是奖励活动码格式。'],
  [{ referral_code: 'ABC' }, '邀请码应为 8 位字母或数字'],
  [{ avatar_id: 'lab-v1-37' }, '请选择头像库中的头像。'],
  [{ avatar_id: null }, '请选择头像库中的头像。'],
])('registration %# is refused here, and leaves the present account alone', async (fault, message) => {
  const { signInDesk, service, account } = await aSignedInAccount()
  expect(await failureOf(signInDesk.register({ ...registration, ...fault }))).toContain(`INVALID_INPUT ${message}`)
  expect(service.sent).toEqual([])
  expect(account.state().status).toBe('signed-in')
})

test('only the known fields are sent, and the invitation code in capitals', async () => {
  const { signInDesk, service } = anAccount()
  // The code is trimmed and capitalised to 'ABCD2345', and is_admin is dropped.
  await signInDesk.register({ ...registration, referral_code: ' abcd2345', is_admin: true })
  // A blank code counts as none, so the second body has no referral code.
  await signInDesk.register({ ...registration, referral_code: ' ' })
  // Login takes just the phone and password out of the same object, which leaves boris.
  await signInDesk.login(registration)
  expect(service.sentTo('POST').map(request => request.json)).toEqual([
    { ...registration, referral_code: 'ABCD2345' },
    registration,
    boris,
  ])
})

test('an avatar is chosen only while the library offers it', async () => {
  const { signInDesk, service } = anAccount()
  // The first is withdrawn; the second has no selectable field and so counts as offered.
  const items = [{ id: 'lab-v1-01', selectable: false }, { id: 'lab-v1-36' }]
  service.on('GET /api/auth/avatar-library', () => ({ schema_version: 'account.avatar-library/v1', items }))
  expect(await failureOf(signInDesk.register({ ...registration, avatar_id: 'lab-v1-01' }))).toBe(
    'INVALID_INPUT 头像库已变更，请重新选择或使用随机头像。',
  )
  await signInDesk.register({ ...registration, avatar_id: 'lab-v1-36' })
  expect(service.sentTo('POST').map(request => request.json.avatar_id)).toEqual(['lab-v1-36'])
})

test('while a sign-in runs, another and a recovery are refused, and a registration code isn’t', async () => {
  const { signInDesk, service } = anAccount()
  // Holds the login open, so that the sign-in is still marked as running during the three calls
  // below.
  const answer = deferred<object>()
  service.on('POST /api/auth/login', () => answer.promise)
  service.on('POST /api/auth/send-sms', submitted)
  const first = signInDesk.login(anna)

  expect(await failureOf(signInDesk.login(boris))).toBe('BUSY 账户请求正在进行，请稍候。')
  expect(await failureOf(signInDesk.passwordRecovery(reset))).toBe('BUSY 请求正在进行，请稍后再试。')
  // A registration code is refused only for a running SMS request, a recovery or the cooldown, so
  // a sign-in doesn't block it.
  expect(await failureOf(signInDesk.registrationCode(boris))).toBe('no failure')
  answer.resolve({ access_token: `token-${anna.phone}` })
  expect(await first).toMatchObject({ status: 'signed-in', nickname: '用户1' })
})

test('both kinds of code share one cooldown, which only a confirmed request starts', async () => {
  const pass = ownTheClock()
  const { signInDesk, service } = anAccount()
  const resetCode = () => failureOf(signInDesk.passwordRecovery({ action: 'sms', phone: anna.phone }))
  service.on('POST /api/auth/send-', submitted)
  // The first answer is 'queued', not 'submitted', so it must fail and leave no cooldown behind;
  // the next request then succeeds at once.
  service.once('POST /api/auth/send-', () => ({ status: 'queued' }))

  expect(await resetCode()).toBe('INVALID_SERVICE 验证码请求尚未确认，请稍后重试。')
  expect(await signInDesk.registrationCode(anna)).toEqual({
    message: '验证码请求已提交，请留意手机短信。',
    cooldown: 60,
  })
  // The cooldown is 60,000 ms, so one millisecond before its end both kinds are still refused, and
  // the last millisecond frees them.
  await pass(59_999)
  expect(await failureOf(signInDesk.registrationCode(anna))).toBe('BUSY 验证码请求已提交，请稍后再试。')
  expect(await resetCode()).toBe('BUSY 请求正在进行，请稍后再试。')
  await pass(1)
  expect(await resetCode()).toBe('no failure')
})

test('a password reset says what the service said, and signs nobody in or out', async () => {
  const { signInDesk, service, account } = await aSignedInAccount()
  const before = account.state()
  const answered = (answer: object) => {
    service.once('POST /api/auth/reset-password', () => answer)
    return signInDesk.passwordRecovery(reset)
  }
  expect(await answered({ status: 'reset' })).toEqual({ message: '密码已重置，请使用新密码登录。', reset: true })
  // The reset itself succeeded here, so this is an answer with another message, not a failure.
  expect((await answered({ status: 'reset', login_temporarily_limited: true })).message).toContain('登录限制暂未解除')
  expect(await failureOf(answered({}))).toBe('INVALID_SERVICE 密码重置结果尚未确认，请稍后重试。')
  expect(await failureOf(signInDesk.passwordRecovery({ ...reset, new_password: 'short' }))).toMatch(/^INVALID_INPUT/)
  expect(account.state()).toEqual(before)
})

test('the agreements are the effective ones, and a key can’t name another route', async () => {
  const { registrationMaterials, service } = anAccount()
  const documents = [
    { key: 'privacy', status: 'draft', version: '9' },
    { key: 'privacy', status: 'effective', version: '2' },
    { key: 'user-service', status: 'effective', version: '3' },
  ]
  service.on('GET /api/v1/legal/documents', () => ({ documents }))
  expect(await registrationMaterials.registrationAgreements()).toEqual({ user_service: '3', privacy: '2' })
  // Removes the user-service entry; one missing agreement fails the whole answer, though privacy
  // is still effective.
  documents.pop()
  expect(await failureOf(registrationMaterials.registrationAgreements())).toContain('注册协议暂不可用')
  expect(await failureOf(registrationMaterials.registrationDocument('privacy'))).toContain('协议内容暂不可用。')
  expect(await failureOf(registrationMaterials.registrationDocument('../../auth/me'))).toBe(
    'INVALID_INPUT 无效的协议。',
  )
})

test('a handed-over token signs in only in a QA build, and is recognised by its run', async () => {
  const claims = { qa_environment: 'qa', qa_run: 'run-1', qa_generation: '2' }
  // Only the middle part is decoded, so the head and signature can be any text.
  const token = `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`
  expect(await failureOf(anAccount().signInDesk.acceptQaToken(token))).toBe('NOT_FOUND 此安装包未开启 QA。')

  const qa = { environment: 'qa', origin }
  // Needs both: a QA configuration and a service whose environment is 'qa'.
  const { signInDesk, service } = anAccount({ qa, service: qa })
  service.on('GET /api/auth/me', () => json(200, { phone: anna.phone, nickname: '' }))
  expect(await signInDesk.acceptQaToken(token)).toMatchObject({ status: 'signed-in', nickname: 'Virelo 用户' })
  expect(signInDesk.isQaSession('run-1', 2)).toBe(true)
  // The token is of generation 2: it belongs to a run at 2 or later, and not to one at 1.
  expect(signInDesk.isQaSession('run-1', 1)).toBe(false)
  expect(signInDesk.isQaSession('run-2', 2)).toBe(false)
})
