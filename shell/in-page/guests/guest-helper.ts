// Runs in every frame of a guest, in the shell's own world.

import type { GuestHelper } from '../../wire/guest-helper.ts'
import { onQuitKey, stopBrowserShortcuts } from '../browser-shortcuts.ts'
import { keepListening } from './keep-listening.ts'
import { Matches } from './matches.ts'
import { report } from './report.ts'
import { blankDataFrame, stayOnTheWeb } from './stay-on-the-web.ts'
import { watchDocument } from './watch-document.ts'
import { reportInput, reportPrinting, takeContextMenu, takeShortcuts } from './watch-user.ts'

const matches = new Matches()

export default {
  start(shortcuts, blanksDataFrames) {
    if (blanksDataFrames) blankDataFrame()
    keepListening(() => {
      reportInput()
      reportPrinting()
      takeShortcuts(shortcuts)
      takeContextMenu()
      // They would act on the window: F5 in a guest reloads the application.
      stopBrowserShortcuts()
      onQuitKey(() => report({ kind: 'quit-key' }))
    })
    stayOnTheWeb()
    if (window === top) watchDocument()
  },

  markMatches: text => matches.mark(text),
  showMatch: index => matches.show(index),

  hasUnsavedWork() {
    // As in any browser, a page that nobody has touched has no say.
    if (!navigator.userActivation.hasBeenActive) return false
    const event = document.createEvent('BeforeUnloadEvent')
    event.initEvent('beforeunload', false, true)
    dispatchEvent(event)
    return event.defaultPrevented || Boolean(event.returnValue)
  },
} satisfies GuestHelper
