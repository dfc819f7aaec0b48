/*
 * Tests the avatar picker's store together with the library check, the random pick and the file
 * check. The desktop is a fake, and decoding is a promise that the test settles itself, so it can
 * act before, during and after it. `cut` and `release` are spies that show what becomes of the
 * picture.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { avatarIds } from '../../../common/account/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { ourLibrary } from './avatar-library.fixture.ts'
import { isAvatarLibraryAvailable } from './avatar-library-check.ts'
import { AvatarPickerStore } from './avatar-picker-store.ts'
import { builtinAvatars, pickRandomAvatar } from './builtin-avatars.ts'
import { type CropSource, pictureFileProblem } from './crop-source.ts'

const file = new File(['picture'], 'me.png')

async function aPicker(library = ourLibrary) {
  const fake = new FakeDesktop().answer('vrd:avatar-library', () => library)
  aPageOn(fake)
  const picture = deferred<CropSource>()
  const source = { url: 'blob:1', width: 560, height: 280, cut: vi.fn(async () => new Blob()), release: vi.fn() }
  const store = new AvatarPickerStore(fake.desktop, 'lab-v1-03', () => picture.promise)
  const close = store.start()
  onTestFinished(close)
  // Gives the library's answer time to arrive, so that tests start with a settled state.
  await pass()
  return { fake, store, close, source, decode: () => picture.resolve(source) }
}

test('the library is offered when it is ours, and offline when it was ours the last time', async () => {
  const { fake } = await aPicker()
  const offline = () => isAvatarLibraryAvailable(fake.refuse('vrd:avatar-library', 'NETWORK_TIMEOUT', '超时').desktop)
  const online = (library: typeof ourLibrary) =>
    isAvatarLibraryAvailable(fake.answer('vrd:avatar-library', () => library).desktop)

  // Starting the picker has already stored a match, so the first offline answer is yes. The
  // reversed list clears it, and offline then means no.
  expect(await offline()).toBe(true)
  expect(await online({ ...ourLibrary, items: ourLibrary.items.toReversed() })).toBe(false)
  expect(await offline()).toBe(false)
  expect(await online({ ...ourLibrary, digest: 'other' })).toBe(false)
  expect(await online({ ...ourLibrary, items: ourLibrary.items.slice(0, -1) })).toBe(false)
})

test('without the library only an own picture is saved, and a failure keeps its framing', async () => {
  const { store, source, decode } = await aPicker({ ...ourLibrary, digest: 'other' })
  const save = vi.fn().mockRejectedValueOnce(new Error('服务繁忙'))
  expect(await store.confirm(save)).toBe(false)
  expect(save).not.toHaveBeenCalled()

  decode()
  await store.readPicture(file)
  store.moveTo(999, 999)
  expect(await store.confirm(save)).toBe(false)
  expect(store.state.error).toBe('服务繁忙')
  // The second call comes while the first is still saving and is turned away, not queued.
  expect(await Promise.all([store.confirm(save), store.confirm(save)])).toEqual([true, false])
  // The offset of 999 is limited to 140, half of the 280 by which the width of 560 exceeds the
  // height, and to 0 vertically, where nothing is left over. Two cuts belong to the failed save
  // and the repeated one, both with the same framing.
  expect(source.cut.mock.calls).toEqual(Array(2).fill([{ zoom: 1, x: 140, y: 0 }]))
})

test('going back to the library releases the picture and keeps the choice', async () => {
  const { store, source, decode } = await aPicker()
  decode()
  await store.readPicture(file)
  store.dropPicture()
  const save = vi.fn()
  // With the picture dropped, confirming saves the avatar that the picker was started with.
  await store.confirm(save)
  expect(source.release).toHaveBeenCalledOnce()
  expect(save).toHaveBeenCalledWith({ kind: 'builtin', id: 'lab-v1-03' })
})

test('a picture that is decoded after the picker has closed is released', async () => {
  const { store, close, source, decode } = await aPicker()
  // The read is left waiting on the decoder while the picker closes. Nobody else would release a
  // picture that arrives afterwards, so the store has to do it and must not keep it.
  const read = store.readPicture(file)
  close()
  decode()
  await read
  expect(source.release).toHaveBeenCalledOnce()
  expect(store.state.source).toBeUndefined()
})

test('chance reaches every companion that the service knows, except the chosen one', () => {
  // The chance runs from 0 to 1 in steps of 0.01. At exactly 1 a plain index would run past the
  // end, and the `undefined` in the set would fail the comparison.
  const picks = (avoided: string | undefined) =>
    new Set(Array.from({ length: 101 }, (_, n) => pickRandomAvatar(builtinAvatars, avoided, () => n / 100)?.id))
  expect([...picks(undefined)]).toEqual(avatarIds)
  expect([...picks('lab-v1-01')]).toEqual(avatarIds.slice(1))
})

// Either a known type or a known extension is enough, in capitals too. Exactly 20 MiB is still
// accepted, one byte more is not, and an empty file gets the message about size.
test.each([
  ['photo.bin', 'image/png', 20 * MiB, undefined],
  ['AVATAR.GIF', '', 1, undefined],
  ['me.png', 'image/png', 20 * MiB + 1, '请选择不超过 20 MB 的图片。'],
  ['me.png', 'image/png', 0, '请选择不超过 20 MB 的图片。'],
  ['me.svg', 'image/svg+xml', 1, '请选择 PNG、JPG、WebP 或 GIF 图片。'],
])('the file %s of type %j and %i bytes has the problem %s', (name, type, size, problem) => {
  expect(pictureFileProblem({ name, type, size })).toBe(problem)
})
