import { chromium } from 'playwright'
import type { Application } from './application.ts'
import { pointer } from './hands.ts'
import { commandOf, killIfThere, until } from './processes.ts'
import { windowOf } from './window.ts'

/** Kills the page as a lack of memory would, has the person load it again, and answers the window with the new one. */
export async function killPage({ place, dialog, output }: Application) {
  const pages = place.processes().filter((pid) => {
    const command = commandOf(pid)
    return command.includes(' --type=renderer') && !command.includes(' --extension-process')
  })
  for (const pid of pages) killIfThere(pid)
  await pointer.press((await dialog('message')).getByRole('button', { name: 'Reload' }))

  // Playwright gives a page up that has crashed; who looks anew finds the one that came in its place.
  const address = /^Debugging: (http:\S+)$/m.exec(output())![1]!
  const browser = await chromium.connectOverCDP(address)
  const find = () =>
    browser
      .contexts()[0]!
      .pages()
      .find((page) => page.url().startsWith('https://ridavuz.invalid/'))
  return windowOf(await until('the page is back', find))
}
