import { Button } from '../../ui/index.ts'

interface PagerProps {
  hasPrevious: boolean
  hasNext: boolean
  onTurn: (step: 1 | -1) => void
}

export function Pager({ hasPrevious, hasNext, onTurn }: PagerProps) {
  if (!hasPrevious && !hasNext) return null
  return (
    <div className="vrd-transfer-pager">
      <Button focusableWhenDisabled variant="ghost" size="sm" disabled={!hasPrevious} onClick={() => onTurn(-1)}>
        上一页
      </Button>
      <Button focusableWhenDisabled variant="ghost" size="sm" disabled={!hasNext} onClick={() => onTurn(1)}>
        下一页
      </Button>
    </div>
  )
}
