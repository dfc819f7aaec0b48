/*
 * Maps the literature URLs to `Papers`, its labels and its files. `literatureRoutes` joins the
 * label routes of each kind, the routes on papers and those used while reading, which share the
 * request options from `expectations`. Handlers for one paper pass its id through `paperOf`,
 * because many of the methods behind them take a paper's id on trust.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { Caller } from '../http/call.ts'
import { chunked, json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { hexId } from '../http/schemas.ts'
import { type LabelKind, labelKinds } from './labels.ts'
import type { Papers } from './papers.ts'
import * as schemas from './schemas.ts'

interface LiteratureRouteDependencies {
  sessions: Sessions
  papers: Papers
}

const base = '/api/v1/literature'
const ofOne = v.object({ id: hexId })
/**
 * `id` is the paper; `partId` is one of its linked files or annotations, depending on the route.
 */
const ofPart = v.object({ id: hexId, partId: hexId })
/**
 * Shared by the handlers that have no data to return, so none of them may alter it.
 */
const done = json({})

export function literatureRoutes(dependencies: LiteratureRouteDependencies): Route[] {
  return [
    ...labelKinds.flatMap(kind => labelRoutes(dependencies, kind)),
    ...paperRoutes(dependencies),
    ...readingRoutes(dependencies),
  ]
}

function expectations({ sessions, papers }: LiteratureRouteDependencies) {
  const signedIn = { caller: sessions.required, traced: true, limitBytes: mib }
  return {
    signedIn,
    onOne: { ...signedIn, params: ofOne },
    onPart: { ...signedIn, params: ofPart },
    // Returns the id it has checked, so a handler can write `paperOf(call)` where the id goes.
    // Arguments are evaluated before the call, so a foreign paper throws before the method runs. A
    // new route on a paper must use it as well.
    paperOf: ({ caller, params }: { caller: Caller; params: { id: string } }) =>
      papers.requireOwn(caller.accountId, params.id),
  }
}

/**
 * Runs once for each kind, which gives `/collections` and `/tags` the same three routes.
 */
function labelRoutes(dependencies: LiteratureRouteDependencies, kind: LabelKind): Route[] {
  const { labels } = dependencies.papers
  const { signedIn, onOne } = expectations(dependencies)
  return [
    route(`GET ${base}/${kind}`, signedIn, ({ caller }) => json({ items: labels.list(caller.accountId, kind) })),

    writingRoute(`POST ${base}/${kind}`, { ...signedIn, body: schemas.newLabel }, ({ caller, body }) =>
      json(labels.create(caller.accountId, kind, body.name)),
    ),

    writingRoute(`DELETE ${base}/${kind}/:id`, onOne, ({ caller, params }) => {
      // A label belongs to an account and not to a paper, so `paperOf` has no part here; `delete`
      // checks the owner itself.
      labels.delete(caller.accountId, kind, params.id)
      return done
    }),
  ]
}

function paperRoutes(dependencies: LiteratureRouteDependencies): Route[] {
  const { papers } = dependencies
  const { signedIn, onOne, onPart, paperOf } = expectations(dependencies)
  return [
    route(`GET ${base}`, { ...signedIn, query: schemas.paperQuery }, ({ caller, query }) =>
      json(papers.page(caller.accountId, query)),
    ),

    writingRoute(`POST ${base}/records`, { ...signedIn, body: schemas.paperFields }, ({ caller, body }) =>
      json(papers.read(papers.create(caller.accountId, body))),
    ),

    writingRoute(`PATCH ${base}/:id`, { ...onOne, body: schemas.paperFields }, call => {
      // `edit` overwrites all stored fields with the body and merges nothing, which is why the
      // body has to pass the same schema as a new paper.
      papers.edit(paperOf(call), call.body)
      return json(papers.read(call.params.id))
    }),

    writingRoute(`DELETE ${base}/:id`, onOne, call => {
      papers.delete(paperOf(call))
      return done
    }),

    ...(['PUT', 'DELETE'] as const).map(method =>
      writingRoute(`${method} ${base}/:id/favorite`, onOne, call => {
        // The method sets the value instead of toggling it, so a repeated PUT or DELETE leaves the
        // same state.
        papers.setFavorite(paperOf(call), method === 'PUT')
        return done
      }),
    ),

    writingRoute(`PUT ${base}/:id/organization`, { ...onOne, body: schemas.organization }, call => {
      // Renames the body's lists to the label kinds that `assign` goes through. Both lists are
      // replaced, so an empty one clears that kind.
      const { collection_ids: collections, tag_ids: tags } = call.body
      papers.labels.assign(call.caller.accountId, paperOf(call), { collections, tags })
      return done
    }),

    writingRoute(`POST ${base}/:id/cloud-files`, { ...onOne, body: schemas.link }, call => {
      // Two owners are checked: `paperOf` settles the paper, and `link` asks the drive about the
      // node.
      papers.files.link(call.caller.accountId, paperOf(call), call.body.node_id)
      return json(papers.read(call.params.id))
    }),

    writingRoute(`DELETE ${base}/:id/cloud-files/:partId`, onPart, call => {
      papers.files.unlink(paperOf(call), call.params.partId)
      return done
    }),
  ]
}

/**
 * A note is saved with the version that was last read, and an outdated one ends in a 409, so two
 * open windows do not overwrite each other's text. The reading state has no such check: the last
 * write wins.
 */
function readingRoutes(dependencies: LiteratureRouteDependencies): Route[] {
  const { papers } = dependencies
  const { onOne, onPart, paperOf } = expectations(dependencies)
  return [
    route(`GET ${base}/:id/files/:partId/content`, onPart, call => {
      // `paperOf` settles whose paper it is, then `content` asks the drive whether this account
      // may still read the file. A link alone is therefore not enough to get the bytes.
      const { sizeBytes, chunks } = papers.files.content(call.caller.accountId, paperOf(call), call.params.partId)
      return chunked('application/pdf', sizeBytes, chunks)
    }),

    route(`GET ${base}/:id/annotations`, onOne, call => json({ items: papers.files.annotations(paperOf(call)) })),

    writingRoute(`POST ${base}/:id/annotations`, { ...onOne, body: schemas.annotation }, call =>
      json(papers.files.annotate(paperOf(call), call.body)),
    ),

    writingRoute(`DELETE ${base}/:id/annotations/:partId`, onPart, call => {
      papers.files.deleteAnnotation(paperOf(call), call.params.partId)
      return done
    }),

    route(`GET ${base}/:id/note`, onOne, call => json(papers.note(paperOf(call)))),

    writingRoute(`PUT ${base}/:id/note`, { ...onOne, body: schemas.note }, call =>
      json(papers.saveNote(paperOf(call), call.body)),
    ),

    writingRoute(`PUT ${base}/:id/reading-state`, { ...onOne, body: schemas.readingState }, call => {
      // Replaces the stored state as a whole. Until the first PUT, `read` answers with 'unread'
      // and page index 0.
      papers.setReadingState(paperOf(call), call.body)
      return done
    }),
  ]
}
