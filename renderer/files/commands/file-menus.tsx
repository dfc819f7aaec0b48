/*
 * Draws the one context menu that the command store holds, for a tree row or an open tab, and
 * closes it when its subject has gone. The store says what was clicked and where, and the entry
 * lists turn that path into labels, enabled flags and actions. The actions go back to the command,
 * document and cloud stores or to the callbacks of the surrounding view.
 */
import { useEffect, useMemo } from 'react'
import { absolutePath } from '../../../lib/pure/text/project-paths.ts'
import { useStore } from '../../base/index.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuLabel } from '../../ui/index.ts'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'
import type { OpenMenu } from './command-store.ts'

interface MenuContext {
  files: FileWorkbenchStore
  root: string
  onLocate: (path: string) => void
  /** Absent while the composer can't take a reference. */
  onReference?: (path: string) => void
}

/**
 * The label is also the React key of its item, so no two entries of one menu may share it.
 */
type MenuEntry = [label: string, enabled: boolean, action: () => unknown]

/** The context menu of a row or a tab. At most one is open. */
export function FileMenus({ visible, ...context }: MenuContext & { visible: boolean }) {
  const { commands, documents } = context.files
  const menu = useStore(commands, state => state.menu)
  const tabName = useStore(documents, ({ tabs }) => tabs.find(({ path }) => path === menu?.path)?.name)
  // A tab menu loses its subject when no tab has its path any more. A tree menu is not checked
  // here, as the command store closes it when a path vanishes.
  const isOrphan = menu !== null && (!visible || (menu.of === 'tab' && tabName === undefined))

  useEffect(() => {
    if (isOrphan) commands.closeMenu()
  }, [commands, isOrphan])

  if (!menu) return null
  // An empty path is the project root, which has no name of its own to show.
  const heading = menu.of === 'tab' ? tabName || menu.path : menu.path || '项目目录'
  // A menu opened at another point gets a new key and so mounts afresh, while one at the same
  // point is updated in place.
  return <FileMenu key={`${menu.x} ${menu.y}`} menu={menu} heading={heading} context={context} />
}

function FileMenu({ menu, heading, context }: { menu: OpenMenu; heading: string; context: MenuContext }) {
  const { commands } = context.files
  // The menu hangs on a point and not on an element: a DOMRect without a size is 0 wide and 0
  // high. The memo keeps the anchor the same object until the menu changes.
  const anchor = useMemo(() => ({ getBoundingClientRect: () => new DOMRect(menu.x, menu.y) }), [menu])
  const entries = menu.of === 'tab' ? tabEntries(menu.path, context) : treeEntries(menu.path, context)

  useEffect(() => {
    const listeners = new AbortController()
    for (const event of ['resize', 'blur']) {
      // Only a tab's menu closes here. The filter is applied when the event comes, so an open tree
      // menu stays.
      window.addEventListener(event, () => commands.closeMenu('tab'), { signal: listeners.signal })
    }
    return () => listeners.abort()
  }, [commands])

  return (
    <DropdownMenu open modal={false} onOpenChange={open => !open && commands.closeMenu()}>
      <DropdownMenuContent
        className="vrd-file-menu"
        aria-label={menu.of === 'tab' ? '标签操作' : '文件操作'}
        anchor={anchor}
        sideOffset={0}
        // Giving the focus back would commit the name editor that an entry has just opened.
        finalFocus={() => !commands.state.inlineEditor}
      >
        <DropdownMenuLabel title={heading}>{heading}</DropdownMenuLabel>
        {entries.map(([label, enabled, action]) => (
          <DropdownMenuItem key={label} disabled={!enabled} onClick={action}>
            {label}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

const isLink = ({ tree }: FileWorkbenchStore, path: string) => tree.listings.kindOf(path) === 'link'

/**
 * The root can be shared, pasted into, copied as a path, saved and revealed. Whatever would
 * rename, move, copy or trash it is disabled, and so is the reference.
 */
function treeEntries(path: string, { files, root, onReference }: MenuContext): MenuEntry[] {
  const { commands, cloudSave } = files
  const isEntry = path !== ''
  return [
    ['分享', !isLink(files, path), () => commands.openShare(path)],
    ['重命名', isEntry, () => commands.startRename(path)],
    ['复制', isEntry, () => commands.hold(path, { move: false })],
    ['剪切', isEntry, () => commands.hold(path, { move: true })],
    ['粘贴', commands.state.clipboard !== null, () => commands.paste(path)],
    ['复制路径', true, () => commands.copyText(absolutePath(root, path))],
    ['复制相对路径', true, () => commands.copyText(path || '.')],
    ['引用到智能体', isEntry && onReference !== undefined, () => onReference?.(path)],
    ['保存到云盘', true, () => cloudSave.startCloudSave(path)],
    ['在系统文件管理器中显示', true, () => commands.handToSystem('reveal', path)],
    ['移到系统废纸篓', isEntry, () => commands.trash(path)],
  ]
}

function tabEntries(path: string, { files, root, onLocate, onReference }: MenuContext): MenuEntry[] {
  const { documents, commands, cloudSave } = files
  const tab = documents.findTab(path)
  // Attachments lie outside the project, so only pinning stays enabled for them. A tab that is no
  // longer found counts as a project file for the moment until the menu closes.
  const inProject = !tab?.attachment
  return [
    [tab?.fixed ? '取消固定' : '固定到标签栏', true, () => documents.changeTab(path, { fixed: !tab?.fixed })],
    ['定位到目录', inProject, () => onLocate(path)],
    ['复制路径', inProject, () => commands.copyText(absolutePath(root, path))],
    ['分享', inProject && !isLink(files, path), () => commands.openShare(path)],
    ['引用到智能体', inProject && onReference !== undefined, () => onReference?.(path)],
    ['保存到云盘', inProject, () => cloudSave.startCloudSave(path)],
    ['在文件管理器中显示', inProject, () => commands.handToSystem('reveal', path)],
  ]
}
