/*
 * Cuts the sequence into blocks and hands them to the scroller, which draws those in view.
 */
import { memo, type Ref } from 'react'
import { deepEqual } from '../layout/deep-equal.ts'
import { cutIntoBlocks, type LinearInputs } from './blocks.ts'
import { LinearScroller } from './linear-scroller.tsx'
import { SeqBlock } from './seq-block.tsx'

export interface LinearMapProps extends LinearInputs {
  /** The viewer measures the scroller to know how many bases fit a line. */
  scrollerRef: Ref<HTMLElement>
}

/**
 * Comparing props by content skips equal redraws, so `blocks` stays the same array and the
 * scroller's layout effect does not run again.
 */
export const LinearMap = memo(function LinearMap(props: LinearMapProps) {
  if (!props.seq) return null
  return (
    <LinearScroller
      ref={props.scrollerRef}
      blocks={cutIntoBlocks(props)}
      height={props.size.height}
      renderBlock={block => <SeqBlock key={block.id} block={block} inputs={props} />}
    />
  )
}, deepEqual)
