// The shell's script in every frame of a guest. It lives in a world of its own, which the page's scripts can't reach.

export interface GuestHelper {
  start(shortcuts: readonly { key: string; shift?: boolean }[], blanksDataFrames: boolean): void
  /** Marks the text and returns how often it is there. */
  markMatches(text: string): number
  /** Shows one of the marked matches, or none. */
  showMatch(index: number | null): void
  hasUnsavedWork(): boolean
}

export type InputReport =
  | { type: 'keyDown' | 'keyUp'; key: string; isComposing: boolean }
  | { type: 'mouseDown' | 'mouseUp' | 'mouseWheel'; button: number; x: number; y: number }

/** Only the main frame's document tells these. */
export type DocumentReport =
  | { kind: 'document'; url: string; status: number }
  | { kind: 'dom-ready' }
  | { kind: 'loaded' }
  | { kind: 'title'; title: string }
  | { kind: 'favicons'; urls: string[] }

export type UserReport =
  | { kind: 'input'; input: InputReport }
  | { kind: 'shortcut'; key: string; shift: boolean }
  | { kind: 'quit-key' }
  | { kind: 'printing'; isPrinting: boolean }
  | { kind: 'focus'; hasFocus: boolean }
  | {
      kind: 'context-menu'
      screenX: number
      screenY: number
      linkUrl: string
      selectedText: string
      isEditable: boolean
    }

export type GuestReport = DocumentReport | UserReport
