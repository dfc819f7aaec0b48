/*
 * Draws the draft held in the home store and turns typing, pasting, dropping and picking of files
 * into calls on that store. Text, attachments and lock are read from one subscription, so no part
 * of the draft is kept here. Enter and the submit button end in the same send action, which can
 * also be reached while signed out. The focus is driven by a counter in the store: when it
 * changes, the focus hook puts the caret at the end of the text.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { maxMessageLength } from '../../../common/conversation/index.ts'
import { useFileDrag, useObjectUrl, useStore } from '../../base/index.ts'
import { AddFilesButton, EffortMenu, focusFromBackground, ModelMenu, pasteRefusal } from '../../composer/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { CloseButton, Icon, IconButton, isEnter, isUndoKey } from '../../ui/index.ts'
import { hasMessage, isLocked, modelChoiceOf } from './home-state.ts'
import type { HomeStore } from './home-store.ts'

/** The box for a new task. Enter sends; Shift with Enter breaks the line. */
export function HomeComposer({ home, signedIn, revision }: { home: HomeStore; signedIn: boolean; revision: number }) {
  const { translate } = useMessages('shell')
  const state = useStore(home)
  const locked = isLocked(state)
  // The text box looks at the lock alone, so the user can type while no snapshot is loaded. The
  // menus and a signed-in send wait for both.
  const isReady = !locked && state.loaded
  const { model, effort } = modelChoiceOf(state)
  const input = useInputFocus(state.focusRequests, signedIn)
  // A hidden page is still mounted, so a drop counts only while the page is active, and a locked
  // draft takes no new files.
  const drag = useFileDrag({
    accepts: state.active && !locked,
    onFiles(files) {
      home.addFiles(files)
      input.current?.focus({ preventScroll: true })
    },
    onFolder: () => home.setError('暂不支持拖入文件夹，请选择图片或文件。'),
  })

  function onKeyDown(event: KeyboardEvent) {
    // The key is taken from the browser only if undoFill reports that it gave something back.
    // Otherwise the usual undo of typed text goes ahead.
    if (isUndoKey(event.nativeEvent) && home.undoFill()) event.preventDefault()
    if (!isEnter(event) || event.shiftKey || event.ctrlKey || event.metaKey) return
    event.preventDefault()
    // A key held down repeats its event. The repeats are swallowed above but do not send, so a
    // long press sends once and breaks no line.
    if (!event.repeat) void home.actions.send()
  }

  return (
    <form
      className="vrd-home-composer"
      data-drag-over={drag.isOver || undefined}
      onSubmit={event => {
        // The browser would otherwise submit the form itself and load a new page.
        event.preventDefault()
        void home.actions.send()
      }}
      onMouseDown={event => focusFromBackground(event, input.current)}
      {...drag.handlers}
    >
      <textarea
        ref={input}
        aria-label="描述你的科研任务"
        placeholder={translate('home.placeholder')}
        maxLength={maxMessageLength}
        value={state.text}
        disabled={locked}
        onChange={({ target }) => home.setText(target.value)}
        onKeyDown={onKeyDown}
        onPaste={event => {
          const files = [...event.clipboardData.files]
          const refusal = pasteRefusal(event)
          // With neither files nor a refusal, the paste goes on as plain text. Files win when both
          // are present, and the refusal is then not shown.
          if (files.length === 0 && !refusal) return
          event.preventDefault()
          if (files.length > 0) home.addFiles(files)
          else if (refusal) home.setError(refusal)
        }}
      />
      {state.attachments.length > 0 && (
        <ul className="vrd-home-attachments">
          {state.attachments.map((file, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be added twice, and a file has no id.
            <li key={`${index}:${file.name}`}>
              <HomeAttachmentThumb file={file} />
              <span>{file.name}</span>
              <CloseButton
                label={`移除 ${file.name}`}
                title="移除附件"
                iconSize={14}
                disabled={locked}
                onClick={() => home.removeFile(index)}
              />
            </li>
          ))}
        </ul>
      )}
      <footer>
        <AddFilesButton title="添加附件" disabled={locked} onFiles={files => home.addFiles(files)} />
        <span className="vrd-spacer" />
        {signedIn && (
          <ModelMenu
            value={model}
            scopeKey={String(revision)}
            disabled={!isReady}
            onChange={id => home.choose({ model: id })}
          />
        )}
        {signedIn && (
          <EffortMenu value={effort} disabled={!isReady} onChange={value => home.choose({ effort: value })} />
        )}
        <IconButton
          type="submit"
          variant="primary"
          label={signedIn ? '发送任务' : '前往登录'}
          disabled={signedIn ? !isReady || !hasMessage(state) : locked}
        >
          <Icon name={state.busy ? 'LoaderCircle' : 'ArrowUp'} spin={state.busy} />
        </IconButton>
      </footer>
      {drag.isOver && (
        <div className="vrd-home-drop-hint">
          <Icon name="Image" />
          松开以添加图片或文件
        </div>
      )}
    </form>
  )
}

/**
 * An image gets a preview. Other types, an image without a URL yet, and one that the browser
 * cannot draw get the file icon.
 */
function HomeAttachmentThumb({ file }: { file: File }) {
  const url = useObjectUrl(file.type.startsWith('image/') ? file : null)
  const [isBroken, setBroken] = useState(false)
  return url && !isBroken ? <img src={url} alt="" onError={() => setBroken(true)} /> : <Icon name="File" />
}

function useInputFocus(requests: number, signedIn: boolean) {
  const input = useRef<HTMLTextAreaElement>(null)
  const handledRequests = useRef(0)
  useEffect(() => {
    // A signed-out page that nobody has asked to focus leaves the focus where it is.
    if (requests === 0 && !signedIn) return
    // A dialog that has just closed gives the focus back first.
    const frame = requestAnimationFrame(() => {
      const isRequested = requests !== handledRequests.current
      // This is noted inside the frame, not in the effect: if a request's frame is cancelled by a
      // sign-in, the next frame still sees 1 against 0 and honours it. A later sign-in with the
      // counter still at 1 is no request, and takes the focus only if the body has it.
      handledRequests.current = requests
      // The sign-in took the focus along when it went. A connection that is back finds the user typing.
      if (!isRequested && document.activeElement !== document.body) return
      input.current?.focus({ preventScroll: true })
      // The browser clamps both ends to the length of the text, so the caret lands at the end.
      input.current?.setSelectionRange(maxMessageLength, maxMessageLength)
    })
    return () => cancelAnimationFrame(frame)
  }, [requests, signedIn])
  return input
}
