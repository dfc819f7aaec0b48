/*
 * Renders a gallery section with a toolbar and a split view of a file list beside a table, then
 * offers the same split view again inside a large dialog. The data is fixed, and the dialog's open
 * flag is the one piece of state, so both copies of the split view look alike and neither can
 * affect the other.
 */
import { useState } from 'react'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogFooter,
  DialogTitle,
  Icon,
  RowButton,
  Section,
} from '../../renderer/ui/index.ts'

/**
 * The order is icon, kind, name, and Split takes the entries apart by position. `as const` keeps
 * the literal types, so the icon names are not widened to string. The name also serves as the
 * React key and must stay unique.
 */
const files = [
  ['Folder', 'folder', 'data'],
  ['FileSpreadsheet', 'table', 'counts.csv'],
  ['Code', 'code', 'deseq2.R'],
  ['FileText', 'pdf', 'methods.pdf'],
  ['FileImage', 'image', 'volcano.svg'],
] as const

export function Patterns() {
  // Changed by the toolbar button, by the dialog's own requests, and by the confirm button, which
  // closes without recording a file.
  const [open, setOpen] = useState(false)
  return (
    <Section heading="栏、表与大弹窗">
      <div className="vrd-tools">
        <Button onClick={() => setOpen(true)}>在大弹窗中打开</Button>
        <span className="vrd-spacer" />
        <div className="vrd-selection">
          <b>已选 2 项</b>
          <CloseButton label="清除选择" iconSize={14} />
        </div>
      </div>
      <Split />
      <Dialog open={open} onOpenChange={setOpen}>
        <DialogContent size="lg">
          <div className="vrd-bar">
            <DialogTitle>选择文件</DialogTitle>
          </div>
          <Split />
          <DialogFooter>
            <small>不包含隐藏项</small>
            <Button variant="primary" onClick={() => setOpen(false)}>
              选择
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </Section>
  )
}

/**
 * The row whose kind is 'table' is shown as current, here counts.csv; a second entry of that kind
 * would give two current rows. The sort is stated, not computed: aria-sort says descending because
 * 5.81 stands above −2.07. The row count in the status bar is fixed text too, so new rows need
 * both kept in step.
 */
function Split() {
  return (
    <div className="vrd-split" data-narrow="main">
      <div className="vrd-side">
        <div className="vrd-side-scroll">
          {files.map(([icon, kind, name]) => (
            <RowButton
              key={name}
              current={kind === 'table'}
              mark={<Icon name={icon} className="vrd-file-icon" data-kind={kind} />}
            >
              {name}
            </RowButton>
          ))}
        </div>
      </div>
      <div className="vrd-splitter" />
      <div className="vrd-pane">
        <div className="vrd-table-scroll">
          <table className="vrd-table">
            <thead>
              <tr>
                <th>基因</th>
                <th data-type="number" aria-sort="descending">
                  log2FC
                </th>
              </tr>
            </thead>
            <tbody>
              <tr>
                <td>Cidea</td>
                <td data-type="number">5.81</td>
              </tr>
              <tr>
                <td>Cyp3a11</td>
                <td data-type="number">−2.07</td>
              </tr>
            </tbody>
          </table>
        </div>
        <div className="vrd-status-bar">2 行</div>
      </div>
    </div>
  )
}
