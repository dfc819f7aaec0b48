// Laid into the main window ahead of its pages.

import type { PageLink } from '../lib/pure/wire/page-link.ts'
import { createDesktop } from './desktop.ts'
import { mirrorWindowState } from './window-state-mirror.ts'

declare const pageLink: PageLink

Object.defineProperty(globalThis, 'desktop', { value: createDesktop(pageLink), enumerable: true })
mirrorWindowState(pageLink, document)
