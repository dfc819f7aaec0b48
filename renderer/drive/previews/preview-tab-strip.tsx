/*
 * Draws the listing and the open files as one row of tabs, with the preview store as the only
 * source of what is open and current. Clicks call the store, and its changed state renders the
 * strip again. No active id means that the listing is the current tab.
 */
import { useEffect, useRef } from 'react'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { useStore, useWheelToHorizontalScroll } from '../../base/index.ts'
import { CloseButton, Icon } from '../../ui/index.ts'
import { NodeIcon } from '../nodes/node-icon.tsx'
import type { PreviewTabsStore } from './preview-tabs-store.ts'

export function PreviewTabStrip({ previews }: { previews: PreviewTabsStore }) {
  const { tabs, activeId } = useStore(previews)
  const strip = useRef<HTMLElement>(null)
  // The nav gets only this ref, while the effect below reads `strip`, so the hook has to pass the
  // element on.
  const stripRef = useWheelToHorizontalScroll(strip)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the tab that has become the current one comes into view.
  useEffect(() => {
    // The selector finds the wrapper around the current button, so the close button beside it
    // comes into view too. With "nearest", a tab already in full view doesn't move.
    strip.current?.querySelector(':has(> [aria-current])')?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [activeId])

  // Clicking a file's tab passes the tab's own node to `open`, so the versions match and loaded
  // content isn't read again.
  return (
    <div className="vrd-file-tabs-bar">
      <nav ref={stripRef} className="vrd-file-tabs" aria-label="云盘标签">
        <div className="vrd-drive-listing-tab">
          <button type="button" aria-current={activeId ? undefined : 'page'} onClick={() => previews.leave()}>
            <Icon name="FolderOpen" />
            文件目录
          </button>
        </div>
        {tabs.map(({ node, loading }) => (
          <div key={node.id}>
            <button
              type="button"
              title={node.name}
              aria-current={node.id === activeId ? 'page' : undefined}
              onClick={() => previews.open(node)}
            >
              <NodeIcon node={node} />
              <span className="vrd-file-tab-name">{withoutDirectionMarks(node.name)}</span>
              {loading && <Icon name="LoaderCircle" size={14} spin role="status" aria-label="加载中" />}
            </button>
            <CloseButton label={`关闭 ${node.name}`} iconSize={14} onClick={() => previews.close(node.id)} />
          </div>
        ))}
      </nav>
    </div>
  )
}
