/*
 * A row of workflow cards opens one dialog, which holds either the list of all workflows or the
 * detail of a single one. One state value decides both whether the dialog is open and what it
 * contains. Its setter is handed to the two dialog bodies, so they can replace each other or close
 * the dialog without any state of their own. The prompt of the template that is used leaves
 * through `onUse`, and nothing else about the template does.
 */
import { useId, useState } from 'react'
import { Button, CloseButton, Dialog, DialogContent, DialogTitle, Icon, IconButton } from '../../ui/index.ts'
import { type WorkflowTemplate, workflowTemplates } from './starting-points.ts'
import './home-templates.css'

/**
 * Undefined means that the dialog is closed, the string shows the list, and an object shows that
 * template's detail.
 */
type Shown = WorkflowTemplate | 'catalogue' | undefined

export function HomeTemplates({ active, onUse }: { active: boolean; onUse: (prompt: string) => void }) {
  const headingId = useId()
  const [shown, show] = useState<Shown>()
  // React repeats the render at once when state is set here, so the dialog isn't shown for an
  // inactive page. The condition is false the second time, which ends the repetition. The value is
  // lost, so the dialog stays closed when the page becomes active again.
  if (shown && !active) show(undefined)
  return (
    <section aria-labelledby={headingId}>
      <header className="vrd-templates-head">
        <h2 id={headingId}>从任务模板开始</h2>
        <small>探索研究的不同起点</small>
        <Button variant="ghost" size="sm" disabled title="当前已展示全部 4 个工作流">
          <Icon name="RefreshCw" size={14} />
          换一批
        </Button>
        <Button variant="ghost" size="sm" onClick={() => show('catalogue')}>
          全部工作流
          <Icon name="ArrowRight" size={14} />
        </Button>
      </header>
      <div className="vrd-templates">
        {workflowTemplates.map(template => (
          <button key={template.id} type="button" data-slot="card" onClick={() => show(template)}>
            <WorkflowPreviewArt template={template} />
            <span>{template.title}</span>
          </button>
        ))}
      </div>
      <Dialog open={shown !== undefined} onOpenChange={() => show(undefined)}>
        <DialogContent size="lg" showCloseButton={false}>
          {typeof shown === 'object' ? (
            <Detail template={shown} show={show} onUse={onUse} />
          ) : (
            <Catalogue show={show} />
          )}
        </DialogContent>
      </Dialog>
    </section>
  )
}

/** A button's own `autoFocus` is spent before its dialog opens. */
const takeFocus = (button: HTMLButtonElement | null) => {
  // React passes null when the button goes away. Waiting for the next frame lets the dialog settle
  // first. The function stands outside the components because a ref with a new identity would be
  // called again after each render, and would pull the focus back.
  if (button) requestAnimationFrame(() => button.focus())
}

function Catalogue({ show }: { show: (shown: Shown) => void }) {
  return (
    <>
      <header className="vrd-bar">
        <DialogTitle>全部工作流</DialogTitle>
        <span className="vrd-spacer" />
        <CloseButton ref={takeFocus} label="关闭工作流目录" title="关闭" onClick={() => show(undefined)} />
      </header>
      <div className="vrd-template-catalogue">
        {workflowTemplates.map(template => (
          <button key={template.id} type="button" onClick={() => show(template)}>
            <WorkflowPreviewArt template={template} />
            <span>
              <small>{template.category}</small>
              <b>{template.title}</b>
              {template.description}
            </span>
            <Icon name="ChevronRight" />
          </button>
        ))}
      </div>
    </>
  )
}

interface DetailProps {
  template: WorkflowTemplate
  show: (shown: Shown) => void
  onUse: (prompt: string) => void
}

function Detail({ template, show, onUse }: DetailProps) {
  const { id, category, title, description, need, result, prompt } = template
  return (
    <>
      <header className="vrd-bar">
        <IconButton icon="ArrowLeft" label="返回全部工作流" onClick={() => show('catalogue')} />
        <small>{category}</small>
        <span className="vrd-spacer" />
        <CloseButton ref={takeFocus} label="关闭模板详情" title="关闭" onClick={() => show(undefined)} />
      </header>
      <div className="vrd-template-detail">
        <figure>
          <WorkflowPreviewArt template={template} large />
          <figcaption>
            {id === 'rnaseq' ? '预期产出' : '示例成果'} · {result}
          </figcaption>
        </figure>
        <div>
          <DialogTitle>{title}</DialogTitle>
          <p>{description}</p>
          <h3>准备材料</h3>
          <p>{need}</p>
          <h3>预期产出</h3>
          <p>{result}</p>
          <blockquote>{prompt}</blockquote>
          <Button
            variant="primary"
            onClick={() => {
              // Using a template doesn't close the dialog by itself: without this it would stay
              // open over whatever `onUse` changes.
              show(undefined)
              onUse(prompt)
            }}
          >
            使用模板 <Icon name="ArrowRight" />
          </Button>
        </div>
      </div>
    </>
  )
}

/**
 * Picks the picture by size and id: `rnaseq` gives `wf-rnaseq.png` on a card and `wfm-rnaseq.png`
 * in the detail. Each instance remembers its own failure, so a missing large picture leaves the
 * small one in place.
 */
function WorkflowPreviewArt({ template: { id, result }, large }: { template: WorkflowTemplate; large?: boolean }) {
  const [isMissing, setMissing] = useState(false)
  if (!isMissing) {
    return (
      <img
        className="vrd-template-art"
        src={`/home-preview/${large ? 'wfm' : 'wf'}-${id}.png`}
        alt={result}
        onError={() => setMissing(true)}
      />
    )
  }
  // Carries the same class as the picture and shows as text what the picture had as its `alt`.
  return (
    <span className="vrd-template-art">
      <Icon name="ChartLine" />
      <b>{result}</b>
      <small>示例图待补充</small>
    </span>
  )
}
