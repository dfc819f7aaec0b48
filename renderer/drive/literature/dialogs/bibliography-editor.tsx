/*
 * Edits the bibliography of a literature record in a dialog. The record becomes a draft in which
 * each field is a string, the inputs change nothing but that draft, and submitting turns it back
 * into a bibliography for the api. The record that the api returns goes to onSaved, while closing
 * the dialog is left to the caller.
 */
import { type ComponentProps, type FormEvent, useState } from 'react'
import { useAttempt } from '../../../base/index.ts'
import { Button, DialogFooter, Field, InlineError, Input, Textarea } from '../../../ui/index.ts'
import type { LiteratureApi } from '../literature-api.ts'
import {
  type Bibliography,
  bibliographyOf,
  emptyLiteratureRecord,
  type LiteratureRecord,
  splitAuthors,
} from '../records.ts'
import { LiteratureDialog } from './literature-dialog.tsx'

interface BibliographyEditorProps {
  api: LiteratureApi
  /** Without one the editor makes a new record. */
  record?: LiteratureRecord
  onClose: () => void
  onSaved: (record: LiteratureRecord) => void
}

/** Every field as it is typed. */
type Draft = Record<keyof Bibliography, string>

/**
 * The keys double as labels in upper case, so arxiv_id shows as ARXIV_ID. These fields are trimmed
 * with each edit, unlike the others, so blanks around a pasted identifier never reach the draft.
 */
const identifiers = ['doi', 'pmid', 'pmcid', 'arxiv_id'] as const

export function BibliographyEditor({ api, record, onClose, onSaved }: BibliographyEditorProps) {
  // Made once, when the editor mounts: a record prop that changes later neither reaches the draft
  // nor overwrites what has been typed.
  const [draft, setDraft] = useState(() => toDraft(record ? bibliographyOf(record) : emptyLiteratureRecord))
  const { pending, error, attempt } = useAttempt('保存失败')
  // Builds on the draft before it, so that two edits in one batch both last.
  const edit = (name: keyof Draft, text: string) => setDraft(before => ({ ...before, [name]: text }))
  const bind = (name: keyof Draft) => ({ value: draft[name], onEdit: (text: string) => edit(name, text) })

  function submit(event: FormEvent) {
    event.preventDefault()
    // If saving fails, onSaved isn't reached and the draft stays as typed, ready for another try.
    void attempt(async () => onSaved(await api.saveRecord(record?.id, fromDraft(draft))))
  }

  return (
    <LiteratureDialog title={record ? '编辑题录' : '新建文献'} onClose={onClose}>
      <form onSubmit={submit}>
        <TextField label="标题" autoFocus required maxLength={1000} {...bind('title')} />
        <TextField label="作者（分号分隔）" {...bind('authors')} />
        <div className="vrd-literature-fields">
          <TextField label="年份" type="number" min={0} max={9999} {...bind('year')} />
          <TextField label="期刊" maxLength={500} {...bind('journal')} />
          {identifiers.map(name => (
            <TextField
              key={name}
              label={name.toUpperCase()}
              value={draft[name]}
              onEdit={text => edit(name, text.trim())}
            />
          ))}
        </div>
        <Field label="摘要">
          {control => (
            <Textarea
              {...control}
              rows={5}
              value={draft.abstract}
              onChange={event => edit('abstract', event.target.value)}
            />
          )}
        </Field>
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          <Button variant="secondary" onClick={onClose}>
            取消
          </Button>
          <Button type="submit" variant="primary" disabled={pending || !draft.title.trim()}>
            {pending ? '保存中…' : '保存题录'}
          </Button>
        </DialogFooter>
      </form>
    </LiteratureDialog>
  )
}

interface TextFieldProps extends ComponentProps<'input'> {
  label: string
  onEdit: (text: string) => void
}

/**
 * The onChange stands after the spread attributes and wins over one passed in; callers get the
 * bare text through onEdit instead.
 */
function TextField({ label, onEdit, ...attributes }: TextFieldProps) {
  return (
    <Field label={label}>
      {control => <Input {...control} {...attributes} onChange={event => onEdit(event.target.value)} />}
    </Field>
  )
}

/**
 * Authors ['Li', 'Wang'] become 'Li; Wang', and a year of null becomes an empty text, not 'null'.
 */
function toDraft({ authors, year, ...texts }: Bibliography): Draft {
  return { ...texts, authors: authors.join('; '), year: String(year ?? '') }
}

/**
 * The empty year has to be caught before the conversion: Number('') is 0, which the year field
 * accepts as a real value.
 */
function fromDraft({ authors, year, ...texts }: Draft): Bibliography {
  return { ...texts, authors: splitAuthors(authors), year: year === '' ? null : Number(year) }
}
