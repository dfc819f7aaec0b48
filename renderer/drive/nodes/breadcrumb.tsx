/*
 * Draws a path as a row of buttons from the root to the current folder, with an optional last step
 * that is plain text. Pressing a button hands back the path up to that step.
 */
import { Fragment, type ReactNode } from 'react'
import { withoutDirectionMarks } from '../../../lib/pure/text/without-direction-marks.ts'
import { Button, Icon } from '../../ui/index.ts'
import type { DrivePath } from './drive-path.ts'

interface BreadcrumbProps {
  label: string
  rootName: string
  path: DrivePath
  disabled: boolean
  onChoose: (path: DrivePath) => void
  /** A last step that is no folder. */
  ending?: string
  separator?: ReactNode
}

export function Breadcrumb(props: BreadcrumbProps) {
  const { path, ending, separator = <Icon name="ChevronRight" size={14} /> } = props
  // The root in front shifts the steps by one: depth 0 gives an empty path, and depth 1 keeps the
  // first folder. The step at `path.length` is the current page unless there is an `ending`.
  const steps = [{ id: '', name: props.rootName }, ...path]
  return (
    <nav className="vrd-drive-crumbs" aria-label={props.label}>
      {steps.map(({ id, name }, depth) => (
        <Fragment key={id}>
          {depth > 0 && <span aria-hidden="true">{separator}</span>}
          <Button
            variant="ghost"
            title={name}
            aria-current={depth === path.length && !ending ? 'page' : undefined}
            disabled={props.disabled}
            onClick={() => props.onChoose(path.slice(0, depth))}
          >
            <span>{withoutDirectionMarks(name)}</span>
          </Button>
        </Fragment>
      ))}
      {ending && (
        <>
          <span aria-hidden="true">{separator}</span>
          <b aria-current="page">{ending}</b>
        </>
      )}
    </nav>
  )
}
