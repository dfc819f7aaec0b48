/*
 * Shows a button that opens the system's file chooser through a hidden file input and hands the
 * chosen files to `onFiles`.
 */
import { useRef } from 'react'
import { IconButton } from '../../ui/index.ts'

import './composer.css'

interface AddFilesButtonProps {
  label?: string
  title?: string
  disabled: boolean
  onFiles: (files: File[]) => void
}

export function AddFilesButton({
  label = '添加附件',
  title = '添加图片或文件',
  disabled,
  onFiles,
}: AddFilesButtonProps) {
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // Copied into an array first, because the reset below empties the input's own list.
          onFiles([...(target.files ?? [])])
          // So that the same file can be chosen again.
          target.value = ''
        }}
      />
      <IconButton
        icon="Plus"
        label={label}
        title={title}
        disabled={disabled}
        onClick={() => chooser.current?.click()}
      />
    </>
  )
}
