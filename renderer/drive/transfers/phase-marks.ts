/*
 * Gives each task phase an icon and tone, and each entry phase a tone alone. Both tables are full
 * Records, so a phase added to either union does not compile until it has an entry here.
 */
import { CirclePause } from 'lucide-react'
import type { CloudEntryPhase, CloudTaskPhase } from '../../../common/drive/index.ts'
import type { IconSource, Tone } from '../../ui/index.ts'

/**
 * The task list spreads this into Icon, so the field names have to be props of Icon.
 */
interface PhaseMark {
  name: IconSource
  tone: Tone
  spin?: boolean
}

const working: PhaseMark = { name: 'LoaderCircle', tone: 'brand', spin: true }

export const taskMarks: Record<CloudTaskPhase, PhaseMark> = {
  scanning: working,
  preflight: working,
  transferring: working,
  queued: { name: 'Clock', tone: 'muted' },
  paused: { name: CirclePause, tone: 'warning' },
  completed: { name: 'CircleCheck', tone: 'success' },
  partial: { name: 'CircleAlert', tone: 'warning' },
  cancelled: { name: 'Ban', tone: 'muted' },
}

export const itemTones: Record<CloudEntryPhase, Tone> = {
  queued: 'muted',
  hashing: 'brand',
  uploading: 'brand',
  confirming: 'brand',
  completed: 'success',
  failed: 'danger',
  conflict: 'warning',
  'source-changed': 'warning',
  quota: 'warning',
  'parent-waiting': 'muted',
  skipped: 'muted',
}
