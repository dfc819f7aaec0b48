/*
 * Lists the entries of an archive in a table, from a listing that has already been loaded and
 * checked. The caption sums up the format and the count, and entries that are flagged get a note
 * beside their path.
 */
import { formatBytes } from '../../../lib/pure/sizes.ts'
import { FileTypeIcon } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import type { ArchiveListing } from './load-preview.ts'

export function ArchiveTable({ listing }: { listing: ArchiveListing }) {
  const { translate } = useMessages('collaboration')
  // The scanned count stands in for a missing total, and 0 for both. Parts that are empty or false
  // are filtered out of the caption, so they leave no stray separator.
  const summary = [
    listing.archive_format.toUpperCase(),
    translate('direct.archiveEntries', { count: listing.total_entries ?? listing.scanned_entries ?? 0 }),
    listing.truncated && translate('direct.archiveTruncated'),
  ]
  // In the rows, a flag that is false or null ends as undefined, which makes React leave the
  // data-warning attribute out.
  return (
    <table className="vrd-table collaboration-archive">
      <caption>{summary.filter(Boolean).join(' · ')}</caption>
      <thead>
        <tr>
          <th>{translate('direct.archiveName')}</th>
          <th>{translate('direct.archiveType')}</th>
          <th>{translate('direct.archiveSize')}</th>
        </tr>
      </thead>
      <tbody>
        {listing.entries.map(({ path, kind, size_bytes, unsafe_path, encrypted }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: an archive may hold one path twice, and its list never changes.
          <tr key={place} data-warning={unsafe_path || encrypted || undefined}>
            <td title={path}>
              <FileTypeIcon kind={kind} name={path} />
              {path}
              {unsafe_path && <small>{translate('direct.archiveUnsafePath')}</small>}
              {encrypted && <small>{translate('direct.archiveEncrypted')}</small>}
            </td>
            <td>{kind}</td>
            <td>{formatEntrySize(size_bytes)}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}

/**
 * Testing for a number lets an entry of 0 bytes show a size, while null and undefined show a dash.
 */
function formatEntrySize(bytes: number | null | undefined): string {
  return typeof bytes === 'number' ? formatBytes(bytes, ['B', 'KB', 'MB', 'GB']) : '—'
}
