/*
 * Serves avatars of principals and tells a client which of the avatars it watches have changed.
 * Both go through `findVisible`, so a picture that can't be fetched is also reported as `denied`
 * in a watch. A watch compares the revision the client knows with that of `versionOf`, and is held
 * while they all agree, up to the wait the client chose.
 */
import * as v from 'valibot'
import { pictureQuery } from '../../avatars/routes.ts'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { content, json } from '../../http/reply.ts'
import { type Route, route } from '../../http/route.ts'
import { integerIn, matching } from '../../http/schemas.ts'
import { secondMs } from '../../store/durations.ts'
import { base, groupParams, idOf } from '../addresses.ts'
import { type MessengerRouteDependencies, signedIn } from '../route-dependencies.ts'

const leaseSeconds = 30

const ownPath = '/api/auth/avatar'
const groupPath = /^\/api\/v1\/collaboration\/research-groups\/(?<owner>group_[a-f0-9]{32})\/avatar$/
/**
 * The back reference ties the id's prefix to the parameter's name: `?group_id=group_…` fits,
 * `?group_id=friendship_…` doesn't. At most one of the two parameters can be given.
 */
const principalPath =
  /^\/api\/v1\/collaboration\/principals\/(?<owner>principal_[a-f0-9]{32})\/avatar(\?(?<kind>friendship|group)_id=(?<through>\k<kind>_[a-f0-9]{32}))?$/

/**
 * `known_revision` takes whatever `versionOf` may answer, as well as the empty string for a client
 * that knows nothing yet.
 */
const watchedAvatar = v.strictObject({
  path: v.pipe(
    v.string(),
    v.check(path => path === ownPath || groupPath.test(path) || principalPath.test(path), 'is no avatar path'),
  ),
  known_revision: matching(/^([a-f0-9]{64}|none|denied)?$/),
})

/**
 * Paths are compared as text, so one principal may be watched both with and without a friendship
 * in the path.
 */
const watch = v.strictObject({
  items: v.pipe(
    v.array(watchedAvatar),
    v.minLength(1),
    v.maxLength(64),
    v.check(items => new Set(items.map(({ path }) => path)).size === items.length, 'must name each path once'),
  ),
  wait_seconds: integerIn(0, 20),
})

const principalPicture = {
  params: v.object({ owner: idOf('principal') }),
  query: v.strictObject({
    ...pictureQuery,
    friendship_id: v.optional(idOf('friendship')),
    group_id: v.optional(idOf('group')),
  }),
}

export function collaborationAvatarRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { sessions, avatars, conversations } = dependencies
  const picture = { ...signedIn(dependencies), ...principalPicture }
  const groupPicture = { ...signedIn(dependencies), params: groupParams, query: v.strictObject(pictureQuery) }
  const longPoll = { caller: sessions.required, body: watch }
  return [
    route(`GET ${base}/principals/:owner/avatar`, picture, async ({ caller, params, query }) => {
      // With both ids given, the friendship decides. An unknown principal and one the reader
      // doesn't know both come back undefined, and so get the same refusal.
      const ownerId = findVisible(dependencies, caller.accountId, params.owner, query.friendship_id ?? query.group_id)
      if (!ownerId) throw denied()
      const { type, bytes } = await avatars.picture(ownerId, query.size)
      return content(type, bytes)
    }),

    // The application has no way to give a group a picture.
    route(`GET ${base}/research-groups/:id/avatar`, groupPicture, ({ caller, params }) => {
      // A member learns that there is no picture, anyone else that it is denied; `versionOf` makes
      // the same distinction with `none` and `denied`.
      if (!conversations.findMember(params.id, caller.accountId)) throw denied()
      throw new HttpRefusal(404, 'AVATAR_NOT_SET', '尚未设置头像。')
    }),

    route(`POST ${base}/avatar-changes`, longPoll, async ({ caller, body, request }) => {
      // A function because the answer changes while the request is held: it is worked out during
      // the wait and once more for the reply. An item known as `none` that still has no avatar is
      // left out; one known as the empty string is listed.
      const changes = () =>
        body.items.flatMap(({ path, known_revision }) => {
          const { owner, revision } = versionOf(dependencies, caller.accountId, path)
          const available = revision !== 'none' && revision !== 'denied'
          return revision === known_revision ? [] : [{ path, owner, revision, available }]
        })
      const limits = { signal: request.signal, waitMs: body.wait_seconds * secondMs }
      // Ends without an error when time runs out, and the reply then has an empty list.
      await sessions.hold(caller, () => changes().length > 0, limits)
      return json({ schema_version: 'vrd.avatar-changes/v1', changes: changes(), lease_seconds: leaseSeconds })
    }),
  ]
}

function versionOf(
  dependencies: MessengerRouteDependencies,
  readerId: number,
  path: string,
): { owner: string; revision: string } {
  const group = groupPath.exec(path)?.groups?.owner
  if (group)
    return { owner: group, revision: dependencies.conversations.findMember(group, readerId) ? 'none' : 'denied' }
  // The reader's own path fits neither pattern, so the owner falls back to the reader's principal.
  // `through` is undefined for a path without a query.
  const { owner = dependencies.accounts.read(readerId).principalId, through } = principalPath.exec(path)?.groups ?? {}
  const ownerId = findVisible(dependencies, readerId, owner, through)
  return { owner, revision: ownerId ? (dependencies.avatars.findRevision(ownerId) ?? 'none') : 'denied' }
}

/** The account of a principal, if the reader is that account or knows it; with `through`, by that friendship or group. */
function findVisible(
  dependencies: MessengerRouteDependencies,
  readerId: number,
  principalId: string,
  through?: string,
) {
  const { accounts, friendships, conversations } = dependencies
  const id = accounts.findByPrincipal(principalId)?.id
  // Readers see themselves without any tie, even if `through` names one.
  if (id === undefined || id === readerId) return id
  const ties = conversations.sharedGroupIds(readerId, id)
  const friendship = friendships.findBetween(readerId, id)
  if (friendship) ties.push(friendship.id)
  // Shared groups and the friendship are in one list. Without `through` any of them will do; with
  // it that very one must be there, so a friend asked for through a group not shared stays hidden.
  // An empty list gives undefined.
  return ties.some(tie => through === undefined || tie === through) ? id : undefined
}

function denied(): HttpRefusal {
  return new HttpRefusal(404, 'AVATAR_DENIED', '无法查看这个头像。')
}
