import { Button, Notice, NoticeFooter } from '../../../ui/index.ts'

/** Without it, one draft that can't be read would leave its conversation without an input for good. */
export function UnrestorableDraftBar({ onRetry, onDiscard }: { onRetry: () => void; onDiscard: () => void }) {
  return (
    <Notice tone="warning" className="collaboration-composer-bar">
      <div>草稿未能恢复</div>
      <NoticeFooter>
        <Button size="sm" onClick={onRetry}>
          重试
        </Button>
        <Button variant="ghost" size="sm" onClick={onDiscard}>
          丢弃草稿
        </Button>
      </NoticeFooter>
    </Notice>
  )
}
