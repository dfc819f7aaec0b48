/*
 * Shows the basic controls in the states they can take, as two sections: buttons, and fields with
 * their toggles. Most samples are fixed, and only a few hold state so that they can be tried out.
 * Samples without a change handler keep the value written here, whatever is clicked.
 */
import { useState } from 'react'
import {
  Button,
  Checkbox,
  Field,
  Icon,
  IconButton,
  Input,
  Label,
  NativeSelect,
  SearchInput,
  Section,
  Segmented,
  SettingRow,
  Switch,
  Textarea,
} from '../../renderer/ui/index.ts'

/**
 * `as const` keeps each pair a tuple of literals, so that the first part is accepted as a button
 * variant and not widened to a string.
 */
const variants = [
  ['primary', '开始分析'],
  ['secondary', '查看日志'],
  ['ghost', '暂不处理'],
  ['danger', '删除项目'],
] as const

/**
 * The values are what the state in `Toggles` holds; the labels are only shown.
 */
const efforts = [
  { value: 'low', label: '低' },
  { value: 'medium', label: '中' },
  { value: 'high', label: '高' },
]

/**
 * Draws one row per variant with the same six forms: normal, small, icon only, loading, disabled
 * and with an icon. A variant added to the list gets all of them. The pressed icon button stands
 * apart, as it is shown in one variant only.
 */
export function Buttons() {
  return (
    <Section heading="按钮">
      {variants.map(([variant, label]) => (
        <div key={variant} className="gallery-row">
          <Button variant={variant}>{label}</Button>
          <Button variant={variant} size="sm">
            {label}
          </Button>
          <IconButton variant={variant} icon="Plus" label={label} />
          <Button variant={variant} loading>
            正在保存…
          </Button>
          <Button variant={variant} disabled>
            {label}
          </Button>
          <Button variant={variant}>
            <Icon name="Download" />
            带图标
          </Button>
        </div>
      ))}
      <IconButton icon="Pin" label="按下状态" aria-pressed />
    </Section>
  )
}

/**
 * `Field` hands its child the props that tie the input to label, help and error. They are spread
 * last, so they win over a prop of the same name set on the input.
 */
export function Fields() {
  // Starts with text, so that the clear function of the search field has something to clear;
  // clearing sets it to the empty string.
  const [search, setSearch] = useState('Cidea')
  return (
    <Section heading="输入">
      <div className="gallery-grid">
        <Field label="项目名称">{control => <Input placeholder="例如：小鼠肝脏 RNA-seq" {...control} />}</Field>
        <Field label="FDR 阈值" error="请输入 0 到 1 之间的数。">
          {control => <Input defaultValue="5" {...control} />}
        </Field>
        <Field label="物种" help="由参考基因组决定。">
          {control => <Input disabled value="Mus musculus" {...control} />}
        </Field>
        <Field label="密码">{control => <Input type="password" defaultValue="example" {...control} />}</Field>
        <Field label="取样日期">{control => <Input type="date" defaultValue="2026-05-24" {...control} />}</Field>
        <Field label="实验备注">
          {control => <Textarea defaultValue="第 3 批样本在 −80 °C 多放了一周。" {...control} />}
        </Field>
        <SearchInput
          aria-label="搜索基因"
          value={search}
          onChange={event => setSearch(event.target.value)}
          onClear={() => setSearch('')}
        />
        <SearchInput aria-label="搜索项目" placeholder="搜索项目…" disabled />
        <div className="gallery-stack">
          <Order />
          <Order size="sm" />
          <Order disabled />
        </div>
      </div>
      <Toggles />
    </Section>
  )
}

/**
 * The props go straight to the select, so the same options appear at normal size, small and
 * disabled.
 */
function Order(props: { size?: 'sm'; disabled?: boolean }) {
  return (
    <NativeSelect aria-label="排序" {...props}>
      <option>按更新时间</option>
      <option>按名称</option>
    </NativeSelect>
  )
}

function Toggles() {
  // Shared by the batch checkbox and the reminder switch: changing one moves the other, and both
  // start switched on.
  const [on, setOn] = useState(true)
  // Must be one of the values in `efforts`, or no segment would be selected at first.
  const [effort, setEffort] = useState('medium')
  return (
    <>
      <div className="gallery-row">
        <Label>
          <Checkbox checked={on} onCheckedChange={setOn} />
          按批次校正
        </Label>
        <Label>
          <Checkbox checked="mixed" />
          全选
        </Label>
        <Label>
          <Checkbox checked={false} aria-invalid />
          我已阅读并同意
        </Label>
        <Label>
          <Checkbox checked disabled />
          停用
        </Label>
        <Switch aria-label="关闭的开关" checked={false} />
        <Switch aria-label="停用的开关" checked disabled />
        <input type="range" aria-label="等待时长" defaultValue={40} />
      </div>
      <SettingRow label="任务提醒" note="任务完成时发送系统通知。">
        <Switch aria-label="任务提醒" checked={on} onCheckedChange={setOn} />
      </SettingRow>
      <SettingRow label="思考模式" error="设置未保存，请重试。">
        <Segmented aria-label="思考模式" options={efforts} value={effort} onChange={setEffort} />
      </SettingRow>
    </>
  )
}
