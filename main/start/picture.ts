/** A picture of the first window, for whoever starts a checkout without a display. */
import { writeFileSync } from 'node:fs'
import type { Shell, ShellWindow } from '#desktop/shell.ts'

/** Ends when the page has its message field and has stood still for a moment, or else after ten seconds. */
const settled = `() => new Promise((done) => {
  let still
  const changed = () => {
    clearTimeout(still)
    if (document.querySelector('textarea')) still = setTimeout(done, 1000)
  }
  new MutationObserver(changed).observe(document.body, { childList: true, subtree: true })
  changed()
  setTimeout(done, 10_000)
})`

export function pictureFirstWindow({ windows }: Pick<Shell, 'windows'>, file: string) {
  const off = windows.onOpened((window) => {
    off()
    pictureOf(window)
      .then((png) => writeFileSync(file, png))
      .catch((error) => console.error(`[ridavuz] no picture of the first window: ${error}`))
  })
}

async function pictureOf({ page }: ShellWindow) {
  // Not at `onPainted`: a slow window counts as painted before its document has come, and no picture comes of that.
  await new Promise<void>((done) => void page.onLoaded(done))
  await page.call(settled)
  return page.picture()
}
