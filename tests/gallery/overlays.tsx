/*
 * Renders two gallery sections in which dialogs, menus and a tooltip can be opened from buttons.
 * The dialog nests further overlays: its footer holds a menu and a confirmation, so a second layer
 * opens above the first. The same menu and confirmation also stand outside that dialog, and since
 * state is kept per placement, choosing in one copy leaves the other as it was. No choice made
 * here outlives the mounted component.
 */
import { useState } from 'react'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  Button,
  Checkbox,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
  Field,
  FloatingMenu,
  Icon,
  Input,
  Label,
  SearchInput,
  Section,
  Tooltip,
  TooltipContent,
  TooltipTrigger,
} from '../../renderer/ui/index.ts'

/**
 * The dialog is controlled: it asks through onOpenChange and this component decides. The button in
 * the section and the save button call setOpen directly, so they do not pass the busy check in
 * that callback.
 */
export function Dialogs() {
  const [open, setOpen] = useState(false)
  // While true, `busy || setOpen(opens)` stops at its left side: a request to close changes
  // nothing and the dialog stays. While false, a request carrying false closes it. The checkbox
  // inside the dialog sets and clears the flag, which also drives the loading state of the save
  // button.
  const [busy, setBusy] = useState(false)
  return (
    <Section heading="弹窗">
      <div className="gallery-row">
        <Button onClick={() => setOpen(true)}>编辑项目</Button>
        <DeleteQuestion />
      </div>
      <Dialog open={open} onOpenChange={opens => busy || setOpen(opens)}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>编辑项目</DialogTitle>
            <DialogDescription>名称会同步给项目里的同事。</DialogDescription>
          </DialogHeader>
          <Label>
            <Checkbox checked={busy} onCheckedChange={setBusy} />
            正忙，拒绝关闭
          </Label>
          <Field label="名称">{control => <Input autoFocus defaultValue="小鼠肝脏 RNA-seq" {...control} />}</Field>
          <DialogFooter>
            <SessionMenu />
            <DeleteQuestion />
            <Button variant="primary" loading={busy} onClick={() => setOpen(false)}>
              保存
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </Section>
  )
}

/**
 * Both answers are an AlertDialogCancel without a handler of its own, so they differ in look and
 * wording but not in result: nothing is deleted.
 */
function DeleteQuestion() {
  const [open, setOpen] = useState(false)
  return (
    <>
      <Button onClick={() => setOpen(true)}>删除…</Button>
      <AlertDialog open={open} onOpenChange={setOpen}>
        <AlertDialogContent>
          <DialogHeader>
            <DialogTitle>删除会话“批次效应排查”？</DialogTitle>
            <DialogDescription>项目里的文件保留。会话记录在回收站停留 30 天。</DialogDescription>
          </DialogHeader>
          <DialogFooter>
            <AlertDialogCancel>取消</AlertDialogCancel>
            <AlertDialogCancel variant="danger">删除会话</AlertDialogCancel>
          </DialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </>
  )
}

function SessionMenu() {
  // The value doubles as the visible text, so the trigger reads 按时间排序 at first and 按名称排序 once the
  // other item is chosen. A new choice therefore needs a value that also fits into that label. The
  // reset item has no handler and leaves the order alone.
  const [order, setOrder] = useState('时间')
  return (
    <DropdownMenu>
      <DropdownMenuTrigger render={<Button />}>按{order}排序</DropdownMenuTrigger>
      <DropdownMenuContent>
        <DropdownMenuLabel>排序</DropdownMenuLabel>
        <DropdownMenuRadioGroup value={order} onValueChange={setOrder}>
          <DropdownMenuRadioItem value="时间">时间</DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="名称">名称</DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
        <DropdownMenuItem inset>恢复默认</DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem disabled>
          <Icon name="Share2" />
          <span>分享对话</span>
        </DropdownMenuItem>
        <DropdownMenuItem variant="destructive">
          <Icon name="Trash2" />
          <span>移到回收站</span>
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/**
 * Needs no state of its own, as the overlays are left uncontrolled here. The floating menu gets
 * plain elements with the menu class names for its content, where the other two menus use item
 * components.
 */
export function Menus() {
  return (
    <Section heading="菜单与提示">
      <div className="gallery-row">
        <SessionMenu />
        <ContextMenu>
          <ContextMenuTrigger render={<Button />}>右键点击</ContextMenuTrigger>
          <ContextMenuContent>
            <ContextMenuItem>
              <Icon name="Pin" />
              <span>置顶</span>
            </ContextMenuItem>
          </ContextMenuContent>
        </ContextMenu>
        <FloatingMenu label="搜索会话" className="vrd-session-search-popover" trigger="搜索会话">
          <SearchInput aria-label="会话名称" />
          <p className="vrd-menu-label">最近</p>
          <button type="button" className="vrd-menu-item">
            批次效应排查
          </button>
        </FloatingMenu>
        <Tooltip>
          <TooltipTrigger render={<Button variant="ghost" />}>悬停提示</TooltipTrigger>
          <TooltipContent>
            展开项目文件<kbd>Ctrl B</kbd>
          </TooltipContent>
        </Tooltip>
      </div>
    </Section>
  )
}
