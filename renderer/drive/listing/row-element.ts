/**
 * Row and lookup share this id, so they can't drift apart.
 */
export const rowElementId = (nodeId: string) => `cloud-row-${nodeId}`

export function rowElement(nodeId: string | null): HTMLElement | null {
  return nodeId ? document.getElementById(rowElementId(nodeId)) : null
}
