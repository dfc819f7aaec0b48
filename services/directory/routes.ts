/*
 * Answers one GET route with the whole journal catalogue as JSON, in the language that the query
 * names. The route passes the checked locale to `directoryIn`, which builds the categories and has
 * `entriesOf` turn their rows into entries. Both rely on `allRows`, flattened once at load, for
 * the total and the ids.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { sha256 } from '../store/tokens.ts'
import { type Category, categories } from './resources.ts'

type Locale = keyof Category['names']

const query = v.strictObject({ locale: v.picklist(['zh-CN', 'en-US']) })
/**
 * The position here, plus one, is an entry's id. After a first category of three rows, the second
 * category's first row gets id 4, while its `sort_order` starts again at 0.
 */
const allRows = categories.flatMap(({ rows }) => rows)

export function directoryRoutes({ sessions }: { sessions: Sessions }): Route[] {
  return [
    route('GET /api/v1/journal-directory', { caller: sessions.required, traced: true, query }, ({ query }) =>
      json(directoryIn(query.locale)),
    ),
  ]
}

export function directoryIn(locale: Locale) {
  return {
    schema_version: 'journal_directory/v1',
    catalog_version: sha256(JSON.stringify(categories)).slice(0, 12),
    updated_at: null,
    total: allRows.length,
    categories: categories.map((category, index) => ({
      id: index + 1,
      code: category.code,
      name: category.names[locale],
      sort_order: index,
      entries: entriesOf(category, locale),
    })),
  }
}

/**
 * `indexOf` compares by identity, so `row` must be the very array held in `allRows`; a copy would
 * get id 0.
 */
function entriesOf({ rows, names, resourceType, contentType }: Category, locale: Locale) {
  return rows.map((row, index) => {
    const [code, name, chineseName, url, chinese, english, aliases] = row
    return {
      id: allRows.indexOf(row) + 1,
      code,
      official_name: name,
      localized_name: locale === 'zh-CN' ? chineseName : '',
      description: locale === 'zh-CN' ? chinese : english,
      url,
      resource_type: resourceType,
      content_type: contentType,
      topic_tags: [names[locale]],
      search_aliases: aliases?.split(' ') ?? [],
      sort_order: index,
      // Nobody has checked these addresses against the live sites.
      last_verified_at: null,
    }
  })
}
