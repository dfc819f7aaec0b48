/*
 * Puts a conversation beside a sample file workspace, and a main conversation beside a sub-agent
 * panel. `FileWorkspace` keeps only the fold state, while `Files` owns the explorer width, its
 * collapse and the active tab and hands them to the components as controlled values. Creating,
 * refreshing and closing do nothing. The page text is generated once and stays the same whichever
 * tab is selected.
 */
import { useState } from 'react'
import {
  fileWorkspaceClasses as classes,
  DocumentToolbar,
  ExplorerActions,
  ExplorerTopBar,
  FileTreeIcon,
  OpenFileTabs,
  ResizablePanel,
  TreeDepthGuide,
  useWheelToHorizontalScroll,
} from '../../renderer/base/index.ts'
import { SplitConversationLayout, SubAgentSplitView } from '../../renderer/composer/index.ts'
import { Button, IconButton, Section } from '../../renderer/ui/index.ts'

/**
 * The names vary in their endings, with an upper-case extension, a double one and none at all, to
 * exercise the choice of icon.
 */
const names = ['report.md', 'counts.TSV', 'volcano.svg', 'deseq2.py', 'methods.pdf', 'reads.tar.gz', 'README']
/**
 * The flags go by position: index 1, `counts.TSV`, is the dirty one, and index 2, `volcano.svg`,
 * is the one not fixed. Reordering `names` moves them to other files.
 */
const documents = names.map((name, index) => ({
  name,
  path: `results/${name}`,
  dirty: index === 1,
  fixed: index !== 2,
}))
/**
 * Forty paragraphs of a sentence repeated six times give the page enough text to scroll. The
 * leading number keeps every text distinct, which matters because the text is also the React key.
 */
const paragraphs = Array.from(
  { length: 40 },
  (_, index) => `第 ${index + 1} 段。${'高脂饮食组的差异基因集中在脂滴与脂肪酸氧化。'.repeat(6)}`,
)

export function FileWorkspace() {
  const [folded, setFolded] = useState(false)
  return (
    <Section heading="对话与文件">
      <div className="gallery-frame">
        <SplitConversationLayout
          split
          contentVisible
          mode="files"
          folded={folded}
          onFold={setFolded}
          conversation={<p className="vrd-page">对话内容</p>}
        >
          <Files />
        </SplitConversationLayout>
      </div>
      <div className="gallery-frame">
        <SubAgentSplitView
          visible
          open
          known={{}}
          onAgent={async () => {}}
          conversation={<p className="vrd-page">主对话的内容</p>}
          panel={<p className="vrd-page">子智能体的内容</p>}
        />
      </div>
    </Section>
  )
}

function Files() {
  // The starting width has to lie within the 180 to 360 range given to `ResizablePanel`.
  const [width, setWidth] = useState(200)
  // Collapsing sets the explorer to 44 pixels without touching `width`, so expanding brings back
  // the last width chosen.
  const [collapsed, setCollapsed] = useState(false)
  // Has to equal the `path` of an entry in `documents`, that is `results/` plus the name, for a
  // tab to count as active.
  const [active, setActive] = useState('results/report.md')
  const strip = useWheelToHorizontalScroll()
  // Goes into the top bar and not into the tree, because the tree is hidden while collapsed and
  // the button must remain reachable to expand it again.
  const toggle = <IconButton label="文件目录" icon="PanelLeft" iconSize={14} onClick={() => setCollapsed(!collapsed)} />

  return (
    <div className={classes.workspace}>
      <div className={classes.explorer} style={{ width: collapsed ? 44 : width }}>
        <ExplorerTopBar
          name="小鼠肝脏 RNA-seq"
          collapsed={collapsed}
          toggle={toggle}
          actions={<ExplorerActions onCreate={() => {}} onRefresh={() => {}} onCollapse={() => {}} />}
        />
        <div className={classes.tree} hidden={collapsed}>
          <TreeRow kind="directory" name="results" />
          <TreeDepthGuide depth={0}>
            {names.map(name => (
              <TreeRow key={name} kind="file" name={name} />
            ))}
          </TreeDepthGuide>
        </div>
      </div>
      <ResizablePanel label="调整文件目录宽度" value={width} min={180} max={360} onChange={setWidth} />
      <div className={classes.document}>
        <OpenFileTabs
          documents={documents}
          active={active}
          scrollRef={strip}
          onSelect={setActive}
          onClose={() => {}}
          onCollapse={() => {}}
        />
        <DocumentToolbar>
          <Button variant="ghost">默认应用打开</Button>
          <Button>编辑源文</Button>
        </DocumentToolbar>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard. */}
        <div className="vrd-page vrd-rendered-file" tabIndex={0}>
          {paragraphs.map(text => (
            <p key={text}>{text}</p>
          ))}
        </div>
      </div>
    </div>
  )
}

function TreeRow({ kind, name }: { kind: string; name: string }) {
  // Files sit one level below the single directory, so they get depth 1 and it gets 0. The cast to
  // object is needed because React's style type does not know custom properties such as `--depth`.
  const depth = { '--depth': kind === 'file' ? 1 : 0 }
  return (
    <button type="button" className={classes.row} style={depth as object}>
      <FileTreeIcon kind={kind} name={name} expanded />
      <span className={classes.label}>{name}</span>
    </button>
  )
}
