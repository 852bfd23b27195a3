/** How late the application's window shows what a key or a press asks for. */
import type { Page } from 'playwright'
import { buildPage } from './inPage.ts'
import { watchPicture } from './page/watch.ts'

type Sought = Parameters<typeof watchPicture>[0]

/** Two pictures, at sixty a second. */
export const twoFramesMs = 33

/** Milliseconds from what `act` does first to the picture of what is sought. */
export async function pictureAfter(page: Page, sought: Sought, act: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle(watchPicture, sought)
  await act()
  const took = await watch.evaluate(({ shown }) => shown)
  await watch.dispose()
  return took
}

/** How long the page itself works meanwhile, in milliseconds. What else the computer does takes no part in it. */
export async function busyFor(page: Page, act: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const read = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000
  }
  const before = await read()
  await act()
  const took = (await read()) - before
  await session.detach()
  return took
}

/** Brings a script of `page/` into the window, whose own rules let it load nothing. */
export async function addScript(page: Page, script: string): Promise<void> {
  const { script: code } = await buildPage(script)
  const session = await page.context().newCDPSession(page)
  const { exceptionDetails } = await session.send('Runtime.evaluate', { expression: `{${code}}` })
  await session.detach()
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
}
