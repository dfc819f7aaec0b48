/*
 * Offers the HTTP routes for registering, signing in and out, resetting a password and editing the
 * profile. A schema checks the body before a handler sees it, and the handler then passes the work
 * to the accounts, phone codes and sessions. Handlers put checks before changes: a refusal is
 * thrown and ends the request, so whatever uses something up has to come after everything that may
 * still refuse. Completed steps are reported through `noteEffect`.
 */
import semver from 'semver'
import * as v from 'valibot'
import type { Avatars } from '../avatars/avatars.ts'
import { companionId } from '../avatars/companions.ts'
import type { Messenger } from '../collaboration/messenger.ts'
import type { NoteEffect } from '../effects.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { json } from '../http/reply.ts'
import type { ReceivedRequest } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { matching, textUpTo } from '../http/schemas.ts'
import { effectiveVersions } from '../legal/documents.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Referrals } from '../rewards/referrals.ts'
import type { Accounts } from './accounts.ts'
import { enrol } from './enrolment.ts'
import type { PhoneCodes } from './phone-codes.ts'
import type { Sessions } from './sessions.ts'

const oldestClientVersion = '0.1.0-beta.20'
const longestNickname = 20

/**
 * Eleven digits without a country code, the form in which numbers are stored and looked up.
 */
const phone = matching(/^1[3-9]\d{9}$/)
const newPassword = matching(/^\S{8,512}$/)
const code = matching(/^\d{6}$/)

/**
 * Unknown keys are refused, and the agreement must be literally `true`, so leaving it out is no
 * consent.
 */
const registration = v.strictObject({
  phone,
  password: newPassword,
  code,
  agreements_accepted: v.literal(true),
  agreement_versions: v.strictObject({ user_service: textUpTo(100), privacy: textUpTo(100) }),
  referral_code: v.optional(matching(/^[2-9A-HJ-NP-Z]{8}$/)),
  avatar_id: v.optional(companionId),
})

/**
 * Trimming comes before the check, so a name of spaces counts as empty. Spreading the text counts
 * code points: an emoji of two UTF-16 units is one character.
 */
const nickname = v.pipe(
  v.string(),
  v.trim(),
  v.check(text => text !== '' && [...text].length <= longestNickname, `must have 1 to ${longestNickname} characters`),
)

const accountRoute = { traced: true, invalidCode: 'AUTH_INPUT_INVALID' }

interface AccountRouteDependencies {
  accounts: Accounts
  sessions: Sessions
  phoneCodes: PhoneCodes
  avatars: Avatars
  memberships: Memberships
  referrals: Referrals
  messenger: Messenger
  noteEffect: NoteEffect
}

export function accountRoutes(dependencies: AccountRouteDependencies): Route[] {
  return [...signInRoutes(dependencies), ...recoveryRoutes(dependencies), ...profileRoutes(dependencies)]
}

function signInRoutes(dependencies: AccountRouteDependencies): Route[] {
  const { accounts, sessions, phoneCodes, referrals, noteEffect } = dependencies
  // Looser than the rules for registering. The password `wrong` is too short to be chosen, but
  // here it must reach `tryPassword` and count as an attempt instead of failing as malformed
  // input.
  const credentials = v.strictObject({ phone: matching(/^\+?\d{7,16}$/), password: textUpTo(512) })
  // Shared by login and registration, so a new account is signed in at once.
  const signIn = (accountId: number) => {
    noteEffect({ name: 'session.opened', accountId })
    return json({ access_token: sessions.open(accountId), token_type: 'bearer' })
  }
  return [
    writingRoute('POST /api/auth/login', { ...accountRoute, body: credentials }, ({ body, request }) => {
      requireRecentClient(request)
      // Drops the country code only when eleven digits starting with 1 follow: `+8613712345678`
      // becomes `13712345678`, and a number without the prefix stays as it is.
      const { id } = accounts.requireUsable(body.phone.replace(/^\+?86(?=1\d{10}$)/, ''))
      accounts.tryPassword(id, body.password)
      return signIn(id)
    }),

    writingRoute('POST /api/auth/send-sms', { ...accountRoute, body: v.strictObject({ phone }) }, call => {
      requireRecentClient(call.request)
      // Comes before sending, so a registered number gets no message and its waiting time does not
      // start.
      accounts.requireUnregistered(call.body.phone)
      phoneCodes.send(call.body.phone, 'registration')
      return json({ status: 'submitted' })
    }),

    writingRoute('POST /api/auth/register', { ...accountRoute, body: registration }, ({ body, request }) => {
      requireRecentClient(request)
      accounts.requireUnregistered(body.phone)
      checkTerms(body)
      // An unknown referral code is refused here, before the phone code is used up. Without one
      // the value stays undefined and nothing is recorded below.
      const inviterId = body.referral_code && referrals.requireInviter(body.referral_code)
      phoneCodes.redeem(body.phone, 'registration', body.code)
      // Without an avatar in the body this passes `undefined`, which makes `enrol` pick a random
      // one.
      const { id } = enrol(dependencies, { phone: body.phone, password: body.password, avatarId: body.avatar_id })
      // Has to wait for `enrol`, which yields the id of the new account.
      if (inviterId) referrals.record(inviterId, id)
      noteEffect({ name: 'account.registered', accountId: id })
      return signIn(id)
    }),

    writingRoute('POST /api/auth/logout', { caller: sessions.required }, ({ caller }) => {
      sessions.end(caller)
      noteEffect({ name: 'session.ended', accountId: caller.accountId })
      return json({ status: 'signed_out' })
    }),
  ]
}

function recoveryRoutes({ noteEffect, accounts, sessions, phoneCodes }: AccountRouteDependencies): Route[] {
  // The recovery page calls these signed out, the account panel signed in.
  const recoveryRoute = { ...accountRoute, caller: sessions.optional }
  const reset = v.strictObject({ phone, code, new_password: newPassword })
  return [
    writingRoute('POST /api/auth/send-reset-sms', { ...recoveryRoute, body: v.strictObject({ phone }) }, call => {
      requireRecentClient(call.request)
      // An unknown or disabled account is refused before any message goes out.
      accounts.requireUsable(call.body.phone)
      phoneCodes.send(call.body.phone, 'recovery')
      return json({ status: 'submitted' })
    }),

    writingRoute('POST /api/auth/reset-password', { ...recoveryRoute, body: reset }, ({ caller, body, request }) => {
      requireRecentClient(request)
      const { id } = accounts.requireUsable(body.phone)
      // Must come before the password is set: a wrong code throws here and leaves the old password
      // in force.
      phoneCodes.redeem(body.phone, 'recovery', body.code)
      accounts.setPassword(id, body.new_password)
      // Whoever knew the old password is signed out; whoever has just changed it stays.
      sessions.endAll(id, caller)
      noteEffect({ name: 'password.reset', accountId: id })
      // No limit remains, because setting the password has also cleared the lock.
      return json({ status: 'reset', login_temporarily_limited: false })
    }),
  ]
}

function profileRoutes(dependencies: AccountRouteDependencies): Route[] {
  const { noteEffect, accounts, sessions, avatars, memberships, messenger } = dependencies
  const signedIn = { caller: sessions.required, traced: true }
  return [
    route('GET /api/auth/me', signedIn, ({ caller, request }) => {
      requireRecentClient(request)
      // Picks the fields to send, so `principalId` stays out of the answer.
      const { id, phone, nickname } = accounts.read(caller.accountId)
      return json({ id, phone, nickname, ...avatars.profileFields(id), ...memberships.profileFields(id) })
    }),

    writingRoute('POST /api/auth/update-profile', { ...signedIn, body: v.strictObject({ nickname }) }, call => {
      // Friends are told by account id alone, so the new name has to be stored first.
      accounts.rename(call.caller.accountId, call.body.nickname)
      messenger.friendships.tellFriends(call.caller.accountId)
      noteEffect({ name: 'nickname.changed', accountId: call.caller.accountId, detail: call.body.nickname })
      return json({ nickname: call.body.nickname })
    }),
  ]
}

function requireRecentClient({ headers }: ReceivedRequest): void {
  // A missing header turns into the text `undefined`, which parses to null. Only a version that
  // can be read and is older gets refused; `beta.19` is below `beta.20`, since these numbers
  // compare as numbers.
  const version = semver.parse(String(headers['x-vrd-client-version']))
  if (version && semver.lt(version, oldestClientVersion)) {
    throw new HttpRefusal(426, 'UPDATE_REQUIRED', '当前客户端版本过低，请更新后再登录')
  }
}

/**
 * Both versions must be the ones in force. The body is well formed, so the answer is a conflict
 * and not an input error.
 */
function checkTerms({ agreement_versions: agreed }: v.InferOutput<typeof registration>): void {
  if (agreed.user_service !== effectiveVersions.user_service || agreed.privacy !== effectiveVersions.privacy) {
    throw new HttpRefusal(409, 'AGREEMENT_OUTDATED', '协议已更新，请重新阅读并同意')
  }
}
