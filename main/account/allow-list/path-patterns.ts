import type { BusinessMethod } from '../../../common/account/index.ts'

const level = '(?:0|[1-9][0-9]?)'

const placeholders = new Map([
  ['hex32', '[a-f0-9]{32}'],
  ['n', '[1-9][0-9]*'],
  ['part', '(?:[1-9][0-9]{0,3}|10000)'],
  ['uuid36', '[a-f0-9-]{36}'],
  ['uuid', '[a-fA-F0-9]{8}(?:-[a-fA-F0-9]{4}){3}-[a-fA-F0-9]{12}'],
  ['word', '[\\w-]+'],
  ['below', '(?:/[\\w-]+)*'],
  ['op', '[\\w-]{12,100}'],
  ['cid', '[\\w:-]{1,150}'],
  ['id128', '[\\w-]{1,128}'],
  ['nest', `(?:nested/${level}(?:_${level}){0,4}/)?`],
])

/**
 * Matches a whole text against any of the templates: regular expressions in which a name in braces stands for a form
 * of id. None of the forms has a dot, a percent sign or white space, so a path that matches is sent as it was checked.
 */
export function pattern(...templates: string[]): RegExp {
  const source = templates.join('|').replace(/\{([a-z]\w*)\}/g, (placeholder, name: string) => {
    const form = placeholders.get(name)
    if (!form) throw new Error(`Unknown placeholder ${placeholder}`)
    return form
  })
  return new RegExp(`^(?:${source})$`)
}

/** As `pattern`, for templates that begin alike. */
export function under(prefix: string, ...templates: string[]): RegExp {
  return pattern(`${prefix}(?:${templates.join('|')})`)
}

export type Routes = Partial<Record<BusinessMethod, RegExp>>

export function hasRoute(routes: Routes, method: BusinessMethod, path: string): boolean {
  return Object.hasOwn(routes, method) && routes[method]?.test(path) === true
}

export function withoutQuery(path: string): string {
  return path.replace(/\?.*/s, '')
}
