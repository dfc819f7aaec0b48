/*
 * Serves the avatar library to anyone and lets a signed-in user read or change their own avatar.
 * Both ways to change it store first and then end in `changed`, which notes the effect and replies
 * with the new profile fields.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { NoteEffect } from '../effects.ts'
import { content, json } from '../http/reply.ts'
import { kib, mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { digitsIn, matching } from '../http/schemas.ts'
import type { Avatars } from './avatars.ts'
import { avatarLibrary, companionId } from './companions.ts'
import { pictureTypes } from './pictures.ts'

const largestPictureBytes = 20 * mib
const formOverheadBytes = 4 * kib

/**
 * `type` is only what the sender declares; `Avatars.upload` compares it with the first bytes.
 */
const upload = v.strictObject({
  file: v.object({
    type: v.picklist(pictureTypes),
    bytes: v.pipe(v.instance(Uint8Array), v.minLength(1), v.maxLength(largestPictureBytes)),
  }),
})

/** `v` only tells caches apart: the answer is always the current picture. */
export const pictureQuery = { v: v.optional(matching(/^[a-f0-9]{64}$/)), size: v.optional(digitsIn(16, 512)) }

interface AvatarRouteDependencies {
  sessions: Sessions
  avatars: Avatars
  noteEffect: NoteEffect
}

export function avatarRoutes({ noteEffect, sessions, avatars }: AvatarRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  // Admits only the listed ids, which matters because `Avatars.picture` makes a file name of the
  // stored id.
  const selection = { ...signedIn, body: v.strictObject({ avatar_id: companionId }) }
  // The limit has 4 KiB beyond the largest picture, for the form's boundaries and part headers.
  const ownPicture = { ...signedIn, form: upload, limitBytes: largestPictureBytes + formOverheadBytes }
  // Must be called after the change is stored, because it reads the profile fields back from the
  // table.
  const changed = (accountId: number) => {
    noteEffect({ name: 'avatar.changed', accountId })
    return json(avatars.profileFields(accountId))
  }
  return [
    route('GET /api/auth/avatar-library', { traced: true }, () => json(avatarLibrary)),

    route('GET /api/auth/avatar', { ...signedIn, query: v.strictObject(pictureQuery) }, async ({ caller, query }) => {
      // Without `size` an upload is returned untouched and a companion is drawn at its default
      // edge.
      const { type, bytes } = await avatars.picture(caller.accountId, query.size)
      return content(type, bytes)
    }),

    writingRoute('POST /api/auth/avatar-selection', selection, ({ caller, body }) => {
      avatars.choose(caller.accountId, body.avatar_id)
      return changed(caller.accountId)
    }),

    writingRoute('POST /api/auth/upload-avatar', ownPicture, ({ caller, body }) => {
      avatars.upload(caller.accountId, body.file)
      return changed(caller.accountId)
    }),
  ]
}
