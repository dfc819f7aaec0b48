/*
 * Renders a foldable list of a plan's references, one row for each. The list is controlled: no
 * state is kept here, and each edit builds a new array and passes it to `onChange`. A row reports
 * just the field that changed, and the editor merges that patch into the association at the row's
 * index, so the parent receives whole lists.
 */
import type { CloudPlanAssociation } from '../../../common/plans/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Button, Input } from '../../ui/index.ts'
import { ChoiceSelect, type Choices } from '../parts/choice-select.tsx'
import { FoldedSection } from '../parts/folded-section.tsx'

const kinds: Choices<CloudPlanAssociation['kind']> = [
  ['project', '项目'],
  ['session', '会话'],
  ['local-file', '项目文件'],
  ['cloud-file', '云盘文件'],
  ['contact', '联系人'],
  ['group', '群组'],
]

const roles: Choices<CloudPlanAssociation['role']> = [
  ['context', '上下文'],
  ['input', '输入资料'],
  ['watch', '观察目标'],
  ['notification', '通知对象'],
  ['result', '结果'],
  ['execution', '执行位置说明'],
]

interface AssociationsEditorProps {
  label: string
  associations: CloudPlanAssociation[]
  onChange: (associations: CloudPlanAssociation[]) => void
}

export function AssociationsEditor({ label, associations, onChange }: AssociationsEditorProps) {
  // A new row starts with an empty label and reference, to be filled in place. Its fresh id is the
  // React key, so removing one row leaves the inputs of the others, and the focus in them, alone.
  const add = () =>
    onChange([...associations, { id: newId(), kind: 'local-file', role: 'context', label: '', ref: '' }])
  return (
    <FoldedSection summary={label} data-wide>
      {associations.map((association, index) => (
        <AssociationRow
          key={association.id}
          association={association}
          onChange={patch => onChange(associations.with(index, { ...association, ...patch }))}
          onRemove={() => onChange(associations.toSpliced(index, 1))}
        />
      ))}
      <Button size="sm" onClick={add}>
        添加引用
      </Button>
      <small>引用保留原有访问权限。通知对象不会自动授权发送消息。</small>
    </FoldedSection>
  )
}

interface AssociationRowProps {
  association: CloudPlanAssociation
  onChange: (patch: Partial<CloudPlanAssociation>) => void
  onRemove: () => void
}

/**
 * `ref` here is a string of the association. It arrives nested in the `association` prop, so React
 * does not take it for an element ref. The row never sends an id in a patch, which keeps its key
 * stable while the user types.
 */
function AssociationRow({ association: { label, ref, kind, role }, onChange, onRemove }: AssociationRowProps) {
  return (
    <div className="vrd-plan-association">
      <Input
        aria-label="资源名称"
        maxLength={255}
        value={label}
        onChange={({ target }) => onChange({ label: target.value })}
      />
      <Input
        aria-label="资源引用"
        placeholder="文件路径或资源标识"
        maxLength={2048}
        value={ref}
        onChange={({ target }) => onChange({ ref: target.value })}
      />
      <ChoiceSelect aria-label="资源类型" value={kind} choices={kinds} onChoose={kind => onChange({ kind })} />
      <ChoiceSelect aria-label="资源用途" value={role} choices={roles} onChoose={role => onChange({ role })} />
      <Button variant="ghost" onClick={onRemove}>
        移除
      </Button>
    </div>
  )
}
