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

/** Brings a script of `page/` into the window, whose own rules let it load nothing. */
export async function addScript(page: Page, script: string): Promise<void> {
  const { script: code } = await buildPage(script)
  const session = await page.context().newCDPSession(page)
  const { exceptionDetails } = await session.send('Runtime.evaluate', { expression: `{${code}}` })
  await session.detach()
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
}
