// Laid into the main window when its first guest comes. It runs among the page's scripts, since no other world knows
// `<controlledframe>`, and leaves no name there.

import type { FrameSettings, StageHelper, StageReport } from '../../wire/guest-stage.ts'
import { element, styleSheet } from '../element.ts'
import type { ControlledFrame, PendingWindow } from './controlled-frame.ts'
import { FocusKeeper } from './focus-keeper.ts'
import { inactiveWindowStyle } from './guest-focus.ts'
import { Seat } from './seat.ts'
import css from './stage.css?inline'

interface Question {
  answer(allowed: boolean): void
  popup?: PendingWindow
}

const stage = document.documentElement.appendChild(element('div')).attachShadow({ mode: 'open' })
stage.adoptedStyleSheets = [styleSheet(css + inactiveWindowStyle)]

const seats = new Map<number, Seat>()
const focus = new FocusKeeper(() => seats.values())
const questions = new Map<number, Question>()
const reports: StageReport[] = []
let reported = Promise.withResolvers<void>()
let lastQuestionId = 0

const reportTyping = (isComposing: boolean) => report({ kind: 'typed', isComposing })
addEventListener('keydown', event => event.isTrusted && reportTyping(event.isComposing), { capture: true })
addEventListener('compositionupdate', () => reportTyping(true), { capture: true })
addEventListener('compositionend', () => reportTyping(false), { capture: true })

function report(message: StageReport): void {
  reports.push(message)
  reported.resolve()
}

function keepOpen(event: Event, question: Question): number {
  event.preventDefault()
  questions.set(++lastQuestionId, question)
  return lastQuestionId
}

function takeQuestion(questionId: number): Question | undefined {
  const question = questions.get(questionId)
  questions.delete(questionId)
  return question
}

function addSeat(id: number, settings: FrameSettings): Seat {
  const seat = new Seat(stage, settings)
  seats.set(id, seat)
  seat.frame.addEventListener('close', () => report({ kind: 'closed-itself', id }))
  seat.frame.addEventListener('newwindow', event => {
    const questionId = keepOpen(event, { popup: event.window, answer: () => event.window.discard() })
    const background = event.windowOpenDisposition === 'new_background_tab'
    report({ kind: 'popup', id, questionId, url: event.targetUrl, background })
  })
  seat.frame.addEventListener('permissionrequest', event => {
    const { permission, request } = event
    const returnFocus = seat.rememberFocus()
    const questionId = keepOpen(event, {
      answer(allowed) {
        if (!allowed) return request.deny()
        // Chromium hands the clipboard only to a page that has the focus.
        returnFocus?.()
        request.allow()
      },
    })
    report({ kind: 'permission', id, questionId, permission, url: request.url ?? '' })
  })
  return seat
}

async function start(frame: ControlledFrame, url: string): Promise<void> {
  frame.src = url
  await new Promise(started => frame.addEventListener('loadstart', started, { once: true }))
  // Web sites would see "ControlledFrame" among the browser's brands. Any earlier, the call kills the window.
  frame.setClientHintsUABrandEnabled(false)
  // That call has no answer; this one takes the same road after it.
  await frame.setZoomMode('per-view')
}

export default {
  async takeReports() {
    await reported.promise
    reported = Promise.withResolvers()
    return reports.splice(0)
  },

  create(id, settings, url) {
    const seat = addSeat(id, settings)
    seat.starting = start(seat.frame, url)
    return seat.starting
  },

  adoptPopup: (id, settings, questionId) => takeQuestion(questionId)?.popup?.attach(addSeat(id, settings).frame),
  answer: (questionId, allowed) => takeQuestion(questionId)?.answer(allowed),

  place(id, placement) {
    const seat = seats.get(id)
    if (seat) focus.place(seat, placement)
  },

  remove(id) {
    const seat = seats.get(id)
    if (seat) focus.remove(seat)
    seats.delete(id)
  },

  run: (id, command) => void seats.get(id)?.frame[command](),

  async setZoom(id, factor) {
    const frame = seats.get(id)?.frame
    await frame?.setZoomMode('per-view')
    await frame?.setZoom(factor)
  },

  clearCache: async id => seats.get(id)?.frame.clearData({ since: 0 }, { cache: true }),
  blur: id => seats.get(id)?.blur(),

  async lendFocus(id) {
    const seat = seats.get(id)
    return seat ? focus.lend(seat) : false
  },

  returnFocus: () => focus.giveBack(),
  showDialog: async (id, view) => seats.get(id)?.showDialog(view) ?? { accepted: false, value: '', silenced: false },
  closeDialog: id => seats.get(id)?.closeDialog(),

  pagePoint(x, y) {
    const rim = (outerWidth - innerWidth) / 2
    return { x: x - screenX - rim, y: y - screenY - (outerHeight - innerHeight - rim) }
  },
} satisfies StageHelper
