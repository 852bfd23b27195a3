/** What a screen reader would say. */
import type { Page } from 'playwright'

/** By itself: whatever comes into a live region, or with one. From now on; answers what was heard so far, and forgets it. */
export async function listen(page: Page): Promise<() => Promise<string[]>> {
  const heard = await page.evaluateHandle(() => {
    const said: string[] = []
    const live = '[aria-live], [role="status"], [role="alert"]'
    new MutationObserver((changes) => {
      const regions = new Set<Element | null | undefined>()
      for (const { target, addedNodes } of changes) {
        regions.add((target instanceof Element ? target : target.parentElement)?.closest(live))
        for (const node of addedNodes) {
          if (!(node instanceof Element)) continue
          for (const region of [node, ...node.querySelectorAll(live)]) if (region.matches(live)) regions.add(region)
        }
      }
      // The system is told of the page as it stands once all who change it are done.
      setTimeout(() => {
        for (const region of regions) {
          const words = region?.isConnected && region.textContent.replace(/\s+/g, ' ').trim()
          if (words && region.ariaLive !== 'off' && !region.closest('[inert]')) said.push(words)
        }
      })
    }).observe(document.body, { subtree: true, childList: true, characterData: true })
    return said
  })
  return () => heard.evaluate((said) => said.splice(0))
}

/** Of what has the focus: its name, its role, and what describes it. */
export async function wordsAtFocus(page: Page): Promise<string> {
  const browser = await page.context().newCDPSession(page)
  const { nodes } = await browser.send('Accessibility.getFullAXTree')
  await browser.detach()
  const focused = nodes.findLast(({ properties }) =>
    properties?.some(({ name, value }) => name === 'focused' && value.value),
  )
  return [focused?.name, focused?.role, focused?.description].flatMap((part) => part?.value || []).join(', ')
}
