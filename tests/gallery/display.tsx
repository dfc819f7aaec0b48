/*
 * Renders gallery sections for the shared display components: notices, failures, badges, avatars,
 * rows, cards and Markdown. The sections take no props and share only constants, so they can be
 * mounted in any order. Most are fixed markup with empty handlers; `Failures` and its child
 * `Fragile` hold state, because an error has to be provoked and then cleared.
 */
import { useState } from 'react'
import { ErrorReportNotice, RenderErrorBoundary } from '../../renderer/base/index.ts'
import {
  Avatar,
  Button,
  Card,
  CardContent,
  EmptyState,
  Icon,
  Markdown,
  Notice,
  NoticeFooter,
  RetryNotice,
  RowButton,
  Section,
} from '../../renderer/ui/index.ts'

/**
 * Each value serves as the React key, the visible label and the `data-tone` attribute, so one
 * entry here adds one badge.
 */
const tones = ['muted', 'brand', 'success', 'warning', 'danger'] as const
const tiers = ['free', 'lite', 'plus', 'pro', 'ultra', 'member']
const failureTexts = ['周额度已用完，预计于 5月24日 09:05 重置', '项目读取失败。']

/**
 * Backticks are escaped because the text is itself a template literal. The closing fence is
 * followed directly by the end of the literal, so the text ends without a newline.
 */
const report = `## 差异表达

高脂饮食组的 *Cidea* 上调 **56 倍**，见[方法](https://example.org/methods)与 \`deseq2.R\`。

- 质控
- 比对

| 基因 | log2FC |
|---|--:|
| Cidea | 5.81 |

> 第 3 批样本多放了一周。

\`\`\`
Rscript deseq2.R --fdr 0.05
\`\`\``

export function Notices() {
  // The close and retry handlers do nothing, so the notices stay in place when pressed. The
  // progress bar has a fixed value, 62 of 100.
  return (
    <Section heading="提示条与吐司">
      <div className="gallery-stack">
        <Notice icon="Cloud">正在恢复登录…</Notice>
        <Notice icon="CircleCheck" tone="success" onClose={() => {}}>
          本机标识已保存
        </Notice>
        <Notice icon="Clock" tone="warning" flush>
          队列自动发送已暂停
          <NoticeFooter>
            <Button size="sm">继续发送</Button>
          </NoticeFooter>
        </Notice>
        <RetryNotice onRetry={() => {}}>样本表暂时无法读取。</RetryNotice>
        <div className="vrd-toast" role="status">
          <Icon name="Download" tone="brand" />
          <b>正在准备文档组件</b>
          <progress aria-label="下载进度" value={62} max={100} />
        </div>
      </div>
    </Section>
  )
}

export function Failures() {
  // One counter drives both failure samples: it selects the notice text, and it is the boundary's
  // `resetKey`, so a press of the button changes both at once.
  const [turn, setTurn] = useState(0)
  // The remainder wraps round the list: turns 0, 1 and 2 pick the first, second and first text. It
  // is always a valid index, so the fallback only serves the type.
  const text = failureTexts[turn % failureTexts.length] ?? ''
  return (
    <Section heading="出错时">
      <div className="gallery-stack">
        <ErrorReportNotice role="alert" noticeKey={text}>
          {text}
          <Button size="sm">重试</Button>
        </ErrorReportNotice>
        <RenderErrorBoundary scope="preview" resetKey={turn}>
          <Fragile />
        </RenderErrorBoundary>
        <div className="gallery-row">
          <Button onClick={() => setTurn(turn + 1)}>换一个错误</Button>
        </div>
      </div>
    </Section>
  )
}

/**
 * Breaks in two steps. The click only sets state and the throw comes in the following render,
 * because React error boundaries catch errors from rendering but not from event handlers.
 */
function Fragile() {
  const [broken, setBroken] = useState(false)
  // `broken` belongs to this instance, so it is lost when the failed tree is unmounted. A fresh
  // mount starts with false and shows the button again.
  if (broken) throw new Error('Broken on purpose, with text of the user’s in the message')
  return (
    <div className="gallery-row">
      <Button onClick={() => setBroken(true)}>让预览出错</Button>
    </div>
  )
}

export function Marks() {
  // The same person appears with and without `src`, to compare the picture with what stands in for
  // it. The last avatar changes the shape instead.
  return (
    <Section heading="标记">
      <div className="gallery-row">
        {tones.map(tone => (
          <span key={tone} className="vrd-badge" data-tone={tone}>
            {tone}
          </span>
        ))}
        {tiers.map(tier => (
          <span key={tier} className="vrd-badge" data-tier={tier}>
            {tier}
          </span>
        ))}
        <span className="vrd-count">3</span>
        <span className="vrd-dot" />
        <span className="vrd-chip">
          <Avatar name="周晴" src="/companions/lab-v1-18.webp" size={20} />
          <span>周晴</span>
        </span>
        <Avatar name="林知远" src="/companions/lab-v1-01.webp" size={36} />
        <Avatar name="林知远" size={36} />
        <Avatar name="代谢组" size={36} shape="group" />
      </div>
    </Section>
  )
}

export function Lists() {
  // The tabs are plain markup with a fixed selection, so pressing them changes nothing. The
  // progress element in the card has no `value`, which makes it indeterminate, unlike the one in
  // `Notices`.
  return (
    <Section heading="行、卡片与空状态">
      <div className="vrd-bar">
        <div role="tablist">
          <button type="button" role="tab" aria-selected="true">
            消息
          </button>
          <button type="button" role="tab" aria-selected="false">
            文件
          </button>
          <button type="button" role="tab" disabled>
            成员
          </button>
        </div>
      </div>
      <div className="gallery-grid">
        <div>
          <RowButton current mark={<Icon name="LoaderCircle" tone="brand" spin />} value="刚刚">
            高脂饮食差异表达分析
          </RowButton>
          <RowButton data-unread mark={<Icon name="CircleCheck" tone="success" />} value="2 小时">
            样本质控与过滤阈值
          </RowButton>
          <RowButton disabled mark={<Icon name="MessageCircle" />} value="周二">
            停用的行
          </RowButton>
        </div>
        <Card>
          <CardContent>
            <b>文献精读与证据表</b>
            <span className="vrd-skeleton" />
            <progress aria-label="正在读取" />
          </CardContent>
        </Card>
        <EmptyState icon="FolderOpen" heading="在本地项目中开始">
          <p>选择一个文件夹，Virelo 将在该目录中协助你。</p>
          <Button variant="primary">选择文件夹</Button>
        </EmptyState>
      </div>
    </Section>
  )
}

export function Reading() {
  return (
    <Section heading="正文">
      <Markdown text={report} />
    </Section>
  )
}
