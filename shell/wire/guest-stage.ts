// The shell's script that holds the guests' elements in the main window.

export interface Placement {
  x: number
  y: number
  width: number
  height: number
  visible: boolean
  locked: boolean
}

export interface FrameSettings {
  partition: string
  contentPolicy: string | undefined
  placement: Placement
}

export interface PageDialogView {
  kind: 'alert' | 'confirm' | 'prompt'
  asker: string
  message: string
  defaultValue: string
  offersSilence: boolean
}

export interface PageDialogChoice {
  accepted: boolean
  value: string
  silenced: boolean
}

export type FrameCommand = 'reload' | 'back' | 'forward' | 'print'

/** `id` names a guest. Calls for one that has gone do nothing. */
export interface StageHelper {
  /** Waits until there is something to report. */
  takeReports(): Promise<StageReport[]>
  /** Resolves when Chromium has taken the frame's settings, for which it may reload the address. */
  create(id: number, settings: FrameSettings, url: string): Promise<void>
  adoptPopup(id: number, settings: FrameSettings, questionId: number): void
  /** Answers a permission request, or refuses a pop-up. */
  answer(questionId: number, allowed: boolean): void
  place(id: number, placement: Placement): void
  remove(id: number): void
  run(id: number, command: FrameCommand): void
  setZoom(id: number, factor: number): Promise<void>
  clearCache(id: number): Promise<void>
  blur(id: number): void
  /** Returns whether the guest has the focus now. */
  lendFocus(id: number): Promise<boolean>
  returnFocus(): void
  showDialog(id: number, view: PageDialogView): Promise<PageDialogChoice>
  closeDialog(id: number): void
  /** A point of the screen as a point of the window's page. */
  pagePoint(screenX: number, screenY: number): { x: number; y: number }
}

export type FrameReport =
  | { kind: 'popup'; id: number; questionId: number; url: string; background: boolean }
  | { kind: 'permission'; id: number; questionId: number; permission: string; url: string }
  | { kind: 'closed-itself'; id: number }

export type StageReport = FrameReport | { kind: 'typed'; isComposing: boolean }
