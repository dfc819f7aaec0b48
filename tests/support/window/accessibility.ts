import axe from 'axe-core'
import type { Page } from 'playwright-core'

const options: axe.RunOptions = {
  preload: false,
  resultTypes: ['violations'],
  // Some controls are named after their purpose and show their value: "推理强度" reads "推理 · 中".
  rules: { 'label-content-name-mismatch': { enabled: false } },
}

/** What axe-core finds serious or critical on the page as it stands, one line for each element. */
export async function accessibilityProblems(page: Page): Promise<string[]> {
  // Colours that are still fading in would be measured too pale.
  await page.evaluate(() => {
    for (const animation of document.getAnimations()) {
      if (animation.effect?.getTiming().iterations === 1) animation.finish()
    }
  })
  // Taking axe into the page, and the results out of it, costs several times the check itself.
  if (!(await page.evaluate(() => 'axe' in window))) await page.evaluate(axe.source)
  const violations = await page.evaluate<axe.Result[]>(
    `axe.run(${JSON.stringify(options)}).then(results => results.violations)`,
  )
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => `${id} at ${target.join(' ')}: ${failureSummary}`),
    )
}
