/*
 * Lets the user pick a built-in avatar, by hand or by chance, or upload a picture instead. All
 * parts read the same store and call its methods, so a choice made in the grid shows in the
 * preview above it. Built-in avatars are locked until the library is known to be available,
 * whereas uploading is locked just while saving.
 */
import { Shuffle } from 'lucide-react'
import { type ChangeEvent, useId, useRef } from 'react'
import { useStore } from '../../base/index.ts'
import { Avatar, Button, Icon, Segmented } from '../../ui/index.ts'
import type { AvatarPickerStore } from './avatar-picker-store.ts'
import { avatarCategories, builtinAvatars } from './builtin-avatars.ts'
import { acceptedPictures } from './crop-source.ts'

const libraryNotes = {
  unknown: '正在读取头像库…',
  available: '',
  unavailable: '当前服务暂不支持头像库，可以上传图片。',
}

export function AvatarLibrary({ store, currentSrc }: { store: AvatarPickerStore; currentSrc?: string }) {
  const { chosenId, category, library, running } = useStore(store)
  const chosen = builtinAvatars.find(avatar => avatar.id === chosenId)
  // The avatar chosen in the picker goes before the present picture. With neither, a plain icon is
  // shown.
  const preview = chosen?.image ?? currentSrc
  // `unknown` locks as well, so nothing can be chosen before the service has answered.
  const locked = library !== 'available' || running === 'saving'

  return (
    <>
      <div className="vrd-avatar-selection">
        {preview ? (
          <Avatar name="" src={preview} size={64} />
        ) : (
          <span className="vrd-avatar" data-size={64}>
            <Icon name="UserRound" size={28} />
          </span>
        )}
        <div aria-live="polite">
          <b>{chosen?.name ?? (currentSrc ? '当前头像' : '随机分配')}</b>
          <small>{chosen ? '就是这位？确认后就跟你走啦' : '还可以随时换个伙伴'}</small>
        </div>
        <Button disabled={locked} onClick={() => store.chooseAtRandom()}>
          <Icon name={Shuffle} size={14} />
          随机挑一个
        </Button>
      </div>
      <div className="vrd-avatar-tabs">
        <Segmented
          aria-label="头像分类"
          options={avatarCategories}
          value={category}
          onChange={value => store.showCategory(value)}
        />
        <small role="status">{libraryNotes[library]}</small>
      </div>
      <CompanionGrid store={store} locked={locked} />
      <UploadRow store={store} />
    </>
  )
}

/** Radio buttons, so that the whole grid is one stop for Tab and the arrow keys move within it. */
function CompanionGrid({ store, locked }: { store: AvatarPickerStore; locked: boolean }) {
  const { chosenId, category } = useStore(store)
  // A generated name keeps these radio buttons apart from any other group on the page.
  const group = useId()
  const avatars = builtinAvatars.filter(avatar => category === 'all' || avatar.category === category)
  // The key makes React build a new fieldset for another category instead of reusing the old one.
  // `reveal` is attached to the chosen label alone, so it runs when a label becomes the chosen one
  // or is mounted as such, not on each render.
  return (
    <fieldset key={category} className="vrd-avatar-grid" aria-label="头像库" disabled={locked}>
      {avatars.map(({ id, name, image }) => (
        <label key={id} ref={id === chosenId ? reveal : undefined}>
          <input type="radio" name={group} checked={id === chosenId} onChange={() => store.choose(id)} />
          <img src={image} alt="" draggable={false} />
          {id === chosenId && <Icon name="Check" size={14} strokeWidth={2.5} />}
          {name}
        </label>
      ))}
    </fieldset>
  )
}

function reveal(element: HTMLElement | null) {
  // `nearest` leaves the grid where it is if the avatar is already in view. React passes null when
  // the label loses the ref.
  element?.scrollIntoView({ block: 'nearest' })
}

function UploadRow({ store }: { store: AvatarPickerStore }) {
  const running = useStore(store, state => state.running)
  const chooser = useRef<HTMLInputElement>(null)

  function read({ target }: ChangeEvent<HTMLInputElement>) {
    // The file has to be taken before the input is emptied, since that clears `files` too. Closing
    // the chooser without a choice leaves nothing to read.
    const file = target.files?.[0]
    // Or picking the same file again would be no change.
    target.value = ''
    if (file) void store.readPicture(file)
  }

  return (
    <div className="vrd-avatar-upload">
      <Button disabled={running === 'saving'} onClick={() => chooser.current?.click()}>
        <Icon name={running === 'reading' ? 'LoaderCircle' : 'Upload'} spin={running === 'reading'} size={14} />
        上传图片
      </Button>
      <small>也可以用自己的图片，支持 JPG、PNG、WebP、GIF，最大 20 MB</small>
      <input ref={chooser} type="file" accept={acceptedPictures} hidden onChange={read} />
    </div>
  )
}
