/*
 * Shows how far the restoring of local data has come, as a card whose words depend on the phase
 * and whose figures depend on the total.
 */
import { initialStorageProgress, type LocalStorageProgress } from '../../../common/local-storage-progress.ts'
import { Card, CardContent } from '../../ui/index.ts'
import { describeLocalStorageProgress } from './local-storage-texts.ts'
import './notices.css'

export function LocalDataMigrationProgress({ state = initialStorageProgress }: { state?: LocalStorageProgress }) {
  // A null or zero total draws neither bar nor count. A failure keeps the count, drops the bar and
  // is announced as an alert.
  const { phase, completed, total } = state
  if (phase === 'ready') return null
  const { title, detail } = describeLocalStorageProgress(state)
  return (
    <Card className="vrd-local-data vrd-when-slow" data-phase={phase}>
      <CardContent>
        <div role={phase === 'failed' ? 'alert' : 'status'} aria-live="polite">
          <h2>{title}</h2>
          <p>{detail}</p>
        </div>
        {total !== null && total > 0 && (
          <>
            {phase !== 'failed' && <progress aria-label="必要数据恢复进度" value={completed} max={total} />}
            <small>
              已处理 {completed} / {total} 项必要数据
            </small>
          </>
        )}
      </CardContent>
    </Card>
  )
}
