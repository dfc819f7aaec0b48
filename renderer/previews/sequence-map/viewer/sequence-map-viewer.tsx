import { Component, type ErrorInfo, type ReactNode } from 'react'
import type { SequenceMapInputs } from './inputs.ts'
import { refuseUnparsedSources } from './read-inputs.ts'
import { useMapContent } from './use-map-content.ts'
import { ViewerContainer } from './viewer-container.tsx'
import '../sequence-map.css'

/** One parsed sequence as a circular map, a linear map or both. It fills its parent, which must have a definite size. */
export function SequenceMapViewer(inputs: SequenceMapInputs) {
  refuseUnparsedSources(inputs)
  const content = useMapContent(inputs)
  return (
    <div className="la-vz-viewer" style={inputs.style}>
      {content.seq && (
        <DrawingBoundary>
          <ViewerContainer content={content} inputs={inputs} />
        </DrawingBoundary>
      )}
    </div>
  )
}

/** A map that can't be drawn leaves its place empty, and the screen around it working. */
class DrawingBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    console.error(error, componentStack)
  }

  override render(): ReactNode {
    return this.state.failed ? null : this.props.children
  }
}
