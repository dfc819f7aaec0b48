/*
 * Renders the sample items under their headings, followed by small timeline views, the image
 * viewer and an answer that can be typed by hand. Callbacks from the items write what was asked
 * for into one `output` element, so links and files can be tried without opening anything.
 * Expansion state lives in a wrapper around each item, since the samples themselves are constants.
 */
import { useId, useState } from 'react'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import { agentSymbolCatalog } from '../../../common/conversation/index.ts'
import { ImageZoomViewer } from '../../../renderer/previews/index.ts'
import {
  AgentSymbolGlyph,
  AnswerBar,
  AttachmentCard,
  StableTimelineItem,
  type TimelineItemProps,
} from '../../../renderer/timeline/index.ts'
import { Checkbox, Section, Textarea } from '../../../renderer/ui/index.ts'
import { figure, sampleItems } from './sample-items.ts'
import { report } from './sample-texts.ts'

/** Every kind of item of a conversation, in every state. */
export function ItemsPage() {
  const [opened, setOpened] = useState('')
  // Default callbacks for every sample. They are spread before the sample, so a sample can replace
  // one, as the image whose `onInspectImage` rejects does.
  const host: Partial<TimelineItemProps> = {
    onFile: path => setOpened(`文件 ${path}`),
    onWebLink: (url, newWindow) => setOpened(`${newWindow ? '新窗口' : '网页'} ${url}`),
    onAttachment: id => setOpened(`附件 ${id}`),
    // Resolves with the drawn figure for any image, filling the remaining fields with empty
    // values.
    onInspectImage: async () => ({ ...figure, kind: 'image', path: '', text: '', size: 0 }),
  }
  return (
    <div className="gallery-conversation">
      <output aria-label="打开了">{opened}</output>
      {Object.entries(sampleItems).map(([heading, samples]) => (
        <Section key={heading} heading={heading}>
          <div className="gallery-stack">
            {samples.map((sample, position) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: The list never changes.
              <RememberedItem key={position} {...host} {...sample} />
            ))}
          </div>
        </Section>
      ))}
      <SmallViews />
      <Section heading="图片查看器">
        <div className="gallery-viewer">
          <ImageZoomViewer file={figure} />
        </div>
      </Section>
      <WrittenAnswer />
    </div>
  )
}

function RememberedItem(props: TimelineItemProps) {
  // The sample's `expanded` is only the starting value; later toggles are kept here. The local
  // props follow the spread so that they win. A sample that leaves it undefined passes undefined
  // on until the first toggle.
  const [expanded, setExpanded] = useState(props.expanded)
  return <StableTimelineItem {...props} expanded={expanded} onExpanded={setExpanded} />
}

function SmallViews() {
  // The attachment size 2 ** 21 is 2,097,152, which is 2 MiB as a byte count. The whole symbol
  // catalogue is drawn twice, at 32 and at 16, to compare legibility.
  return (
    <Section heading="操作、附件与符号">
      <AnswerBar sessionId="s1" turnId="t1" itemIds={['a1']} revision={1} text={report} />
      <div className="gallery-row">
        {['protocol.docx', 'lab-meeting.pptx', 'a-review-with-a-very-long-title.pdf', 'README'].map(name => (
          <AttachmentCard key={name} attachment={{ id: name, name, size: 2 ** 21 }} onRemove={() => {}} />
        ))}
      </div>
      {[32, 16].map(size => (
        <div key={size} className="gallery-row">
          {agentSymbolCatalog.map(({ id, tone }) => (
            <AgentSymbolGlyph key={id} size={size} identity={{ schemaVersion: 1, catalogVersion: '0.1.0', id, tone }} />
          ))}
        </div>
      ))}
    </Section>
  )
}

/** Whoever types plays the model. */
function WrittenAnswer() {
  // Each keystroke rerenders the item with the text so far, so half-written Markdown can be
  // watched as it grows. Clearing the checkbox shows the same text as a finished answer.
  const [text, setText] = useState('')
  const [streaming, setStreaming] = useState(true)
  // A generated id ties the label to the checkbox without the risk of clashing with another id on
  // the page.
  const checkboxId = useId()
  return (
    <Section heading="正在写的回答">
      <div className="gallery-stack">
        <Textarea aria-label="回答的原文" onChange={event => setText(event.target.value)} />
        <label className="gallery-row" htmlFor={checkboxId}>
          <Checkbox id={checkboxId} checked={streaming} onCheckedChange={setStreaming} />
          还在写
        </label>
        <StableTimelineItem item={anItem({ text })} streaming={streaming} />
      </div>
    </Section>
  )
}
