// Runs among the page's own scripts, ahead of them, in every frame.

import type { PageLink } from '../../../lib/pure/wire/page-link.ts'
import type { LinkSettings } from '../../wire/link.ts'
import { openLink } from './page-link.ts'
import { replacePageQuestions } from './page-questions.ts'

declare const trustedTypes: { createPolicy(name: string, rules: Record<string, (text: string) => string>): unknown }

/** Only the main frame gets a link. */
export function preparePage(settings: LinkSettings): PageLink | undefined {
  // Chromium enforces Trusted Types here. The content policy already admits no script but the application's own.
  const pass = (text: string) => text
  trustedTypes.createPolicy('default', { createHTML: pass, createScript: pass, createScriptURL: pass })
  window.open = () => null
  if (window !== top) return undefined
  replacePageQuestions()
  return openLink(settings)
}
