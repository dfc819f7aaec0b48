/*
 * Lets the user pick a record of the file from a list that can be filtered. The list is capped to
 * keep the select small, and the current record is in it whatever the filter says.
 */
import { useMemo } from 'react'
import { useStore } from '../../base/index.ts'
import { Input, NativeSelect } from '../../ui/index.ts'
import type { SequenceStore } from './sequence-store.ts'

/**
 * With the current record this makes 200 entries.
 */
const maxOtherRecords = 199

export function RecordPicker({ store }: { store: SequenceStore }) {
  const { index, recordId, recordFilter, loading } = useStore(store)
  const options = useMemo(() => {
    const records = index?.records ?? []
    const wanted = recordFilter.toLowerCase()
    // The filter looks at the description, although the options show the name.
    const others = records.filter(
      ({ id, description }) => id !== recordId && description.toLowerCase().includes(wanted),
    )
    // The current record goes first and escapes the filter, as the select needs an option for its
    // value. Of 250 others, 199 follow and a disabled line counts the remaining 51.
    const listed = [...records.filter(({ id }) => id === recordId), ...others.slice(0, maxOtherRecords)]
    return (
      <>
        {listed.map(({ id, name, error }) => (
          <option key={id} value={id}>
            {error ? `${name} · 异常` : name}
          </option>
        ))}
        {others.length > maxOtherRecords && <option disabled>还有 {others.length - maxOtherRecords} 条记录</option>}
      </>
    )
  }, [index, recordId, recordFilter])

  return (
    <div className="vrd-seq-record-picker">
      <Input
        aria-label="筛选记录"
        placeholder="筛选记录"
        value={recordFilter}
        onChange={event => store.change({ recordFilter: event.target.value })}
      />
      <NativeSelect
        aria-label="当前序列记录"
        disabled={loading}
        value={recordId}
        onChange={event => store.chooseRecord(event.target.value)}
      >
        {options}
      </NativeSelect>
    </div>
  )
}
