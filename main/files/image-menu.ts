/*
 * Lets the user copy or save an image of the page. Both entry points parse their request before
 * anything else. Copying asks the shell for the picture at a point, while saving writes the bytes
 * that came with the request.
 */
import * as v from 'valibot'
import { DesktopError, invalidInput } from '../../common/errors/index.ts'
import { replaceChosenFile } from '../../lib/files/replace-chosen-file.ts'
import type { Point, Shell } from '../../shell/index.ts'
import type { DesktopCore } from '../core/index.ts'
import { parseImageMenuRequest } from './image-menu-request.ts'

export type ImageMenuDependencies = Pick<DesktopCore, 'shell' | 'mainWindow'>

/**
 * The range is checked before rounding, so -0.4 is refused and 1.6 becomes 2.
 */
const coordinate = v.pipe(v.number(), v.minValue(0), v.maxValue(32_767), v.transform(Math.round))
const pointSchema = v.object({ x: coordinate, y: coordinate })

const outOfSight = () => new DesktopError('IMAGE_UNAVAILABLE', '图片已不在可见区域。')

/** Resolves when the chosen work is done, or the menu has closed without a choice. */
export async function showImageMenu({ shell, mainWindow }: ImageMenuDependencies, request: unknown): Promise<void> {
  const { bytes, fileName, extension, point } = parseImageMenuRequest(request)
  if (!mainWindow.current) return

  async function save() {
    const filters = [{ name: '图像', extensions: [extension] }]
    const path = await shell.dialogs.showSaveDialog({ title: '图像另存为', defaultPath: fileName, filters })
    if (!path) return
    // Replacing the file, not writing into it, leaves other hard links to the old one as they
    // were.
    await replaceChosenFile(path, { prefix: '.vrd-image-', mode: 0o666, write: file => file.writeFile(bytes) })
  }

  let chosen: (() => Promise<void>) | undefined
  const entry = (label: string, work: () => Promise<void>) => ({
    label,
    // The click only notes the work. It runs after the menu has closed, where `showImageMenu`
    // awaits it and its errors reach the caller.
    click: () => {
      chosen = work
    },
  })
  await shell.menus.popup([entry('复制图片', () => copy(shell, point)), entry('另存为…', save)], point).closed
  await chosen?.()
}

export async function copyImageAtPoint({ shell, mainWindow }: ImageMenuDependencies, request: unknown): Promise<void> {
  const parsed = v.safeParse(pointSchema, request)
  if (!parsed.success) throw invalidInput('图片位置无效。')
  // The shell never zooms the page, so the window's size is the page's.
  const size = mainWindow.current?.contentSize()
  if (!size) throw new DesktopError('IMAGE_UNAVAILABLE', '图片窗口已关闭。')
  if (parsed.output.x >= size.width || parsed.output.y >= size.height) throw outOfSight()
  await copy(shell, parsed.output)
}

async function copy(shell: Shell, point: Point): Promise<void> {
  // A picture may have scrolled away though its point is within the window, so this gives the same
  // error as a point outside.
  if (!(await shell.clipboard.copyImageAt(point))) throw outOfSight()
}
