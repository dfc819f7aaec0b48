/*
 * Renders a fixed maintenance notice and takes no props or state.
 */
import { EmptyState } from '../../ui/index.ts'

export function SandboxPage() {
  return (
    <EmptyState icon="FlaskConical" heading="沙盒维护中">
      <p>Server 2.0 暂不提供沙盒服务。</p>
    </EmptyState>
  )
}
