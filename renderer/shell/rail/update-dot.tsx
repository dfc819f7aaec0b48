/**
 * Draws a dot that assistive technology reads as an available update.
 */
export function UpdateDot() {
  return <span className="vrd-dot" role="img" aria-label="有可用更新" />
}
