/*
 * Serves the search, file list and pin list of a conversation, and the list of its authors. The
 * first three differ only in their finders: toolRoute checks the query and membership, turns the
 * query into a filter, runs the finder for the category and shapes each hit with entryJson. A hit
 * carries just ids, so the message and file are read again for the reply.
 */
import * as v from 'valibot'
import { json } from '../../http/reply.ts'
import { type Route, route } from '../../http/route.ts'
import { timestamp } from '../../http/schemas.ts'
import { isoTime } from '../../store/durations.ts'
import { conversationParams, featuresPath, idOf } from '../addresses.ts'
import type { Capability } from '../capabilities.ts'
import type { Member } from '../conversations/conversations.ts'
import { fileJson } from '../files/file-paths.ts'
import { filesIn } from '../messages/content.ts'
import { messageJson } from '../messages/message-json.ts'
import { mapPage, type Page, Pager, pageQuery, searchText } from '../paging.ts'
import { personJson } from '../people/people-json.ts'
import { type MessengerRouteDependencies, signedIn } from '../route-dependencies.ts'
import type { HistoryFilter, Hit } from './history.ts'

/**
 * The rest parameters below pass filter and pager through unchanged, so their order here matters.
 */
type Finder = (reader: Member, filter: HistoryFilter, pager: Pager) => Page<Hit> & { requires_filter?: boolean }

/** No account has this id, so a sender whom nobody knows finds nothing. */
const nobody = 0

/**
 * Becomes milliseconds, the unit in which sent_at is compared.
 */
const time = v.optional(v.pipe(timestamp, v.transform(Date.parse)))
const filterQuery = { ...pageQuery, q: searchText, sender: v.optional(idOf('principal')), after: time, before: time }

export function searchRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const { conversations, history } = dependencies
  const authors = { ...signedIn(dependencies), params: conversationParams, query: v.strictObject(pageQuery) }
  // Without a filter it would return the whole conversation, so it gives an empty page that says
  // so. The test compares with undefined and the empty string instead of truthiness: an unknown
  // sender is 0 and must still count as a filter.
  const anyMessage: Finder = (reader, filter, pager) =>
    Object.values(filter).some(value => value !== undefined && value !== '')
      ? history.messages(reader, 'any', filter, pager)
      : { ...pager.cut<Hit>([], () => []), requires_filter: true }
  const images: Finder = (reader, ...rest) => history.files(reader, ['image'], ...rest)
  return [
    toolRoute(dependencies, 'search', 'history_search', {
      all: anyMessage,
      message: anyMessage,
      link: (reader, ...rest) => history.messages(reader, 'link', ...rest),
      file: (reader, ...rest) => history.files(reader, ['document', 'other'], ...rest),
      image: images,
    }),

    toolRoute(dependencies, 'files', 'files', {
      // Names each category, because the query keeps only files whose category is in the list.
      all: (reader, ...rest) => history.files(reader, ['document', 'image', 'other'], ...rest),
      document: (reader, ...rest) => history.files(reader, ['document'], ...rest),
      other: (reader, ...rest) => history.files(reader, ['other'], ...rest),
      image: images,
    }),

    toolRoute(dependencies, 'message-pins', 'message_pins', {
      // With this one finder, the only category that the route accepts is all.
      all: (reader, ...rest) => history.messages(reader, 'pinned', ...rest),
    }),

    route(`GET ${featuresPath}/search-authors`, authors, ({ caller, params, query }) => {
      const ids = history.authorIds(conversations.requireMember(params.id, caller.accountId))
      // The negated id turns the pager's descending order into ascending, so the lowest account id
      // comes first.
      const page = new Pager(`authors ${params.id}`, query).pick(ids, id => [-id])
      return json(
        mapPage(page, id => {
          const { principal_id, display_name } = personJson(dependencies, id)
          return { principal_id, display_name }
        }),
      )
    }),
  ]
}

/**
 * Builds one route from a table of finders. Its keys are also the categories that the query may
 * name, so a new finder needs no change to the schema.
 */
function toolRoute<Category extends string>(
  dependencies: MessengerRouteDependencies,
  tool: string,
  capability: Capability,
  finders: Record<Category | 'all', Finder>,
): Route {
  const { accounts, conversations } = dependencies
  const category = v.optional(v.picklist(Object.keys(finders) as Category[]))
  const query = v.strictObject({ ...filterQuery, category })
  const expected = { ...signedIn(dependencies, capability), params: conversationParams, query }
  return route(`GET ${featuresPath}/${tool}`, expected, ({ caller, params, query }) => {
    const reader = conversations.requireMember(params.id, caller.accountId)
    // Three cases: no sender asked for gives undefined and no restriction, a known one gives the
    // account's id, and an unknown one gives 0. Leaving the last undefined would show everybody's
    // messages.
    const senderId = query.sender === undefined ? undefined : (accounts.findByPrincipal(query.sender)?.id ?? nobody)
    const filter = { text: query.q, senderId, after: query.after, before: query.before }
    // A missing category means all, which the type requires every table to have.
    const page = finders[query.category ?? 'all'](reader, filter, new Pager(`${tool} ${params.id}`, query))
    return json(mapPage(page, hit => entryJson(dependencies, reader, hit)))
  })
}

function entryJson(dependencies: MessengerRouteDependencies, reader: Member, { messageId, partIndex }: Hit) {
  const { accounts, messages, messagePins, previews } = dependencies
  const message = messages.read(reader, messageId)
  // For a hit on the whole message partIndex is null, which equals no index, so file and all the
  // fields taken from it stay undefined.
  const file = filesIn(message.parts).find(({ index }) => index === partIndex)
  const actions = file && fileJson(previews, message, file)
  const { pinnedBy } = messagePins.of(message)
  return {
    row_id: file ? `${messageId}:${file.index}` : messageId,
    message_id: messageId,
    message: messageJson(dependencies, message),
    ref_index: file?.index,
    actions,
    file_name: actions?.file_name,
    media_type: actions?.media_type,
    size_bytes: actions?.size_bytes,
    author: accounts.read(message.senderId).nickname,
    created_at: isoTime(message.sentAt),
    available: true,
    pinned_by: pinnedBy === null ? null : accounts.read(pinnedBy).nickname,
    pin: messagePins.stateOf(reader, message),
  }
}
