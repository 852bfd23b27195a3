import { pause } from '#core/clock.ts'
import type { Inside } from '#desktop/chromium/inside.ts'
import type { Clipboard } from '#desktop/shell.ts'

const patienceMs = 5_000

/**
 * Pages may use the clipboard only while they have the focus. An unseen document of the extension may always
 * (`clipboard.html` beside this file, which the build puts into the extension); it is made when it is first needed.
 */
const ask = `async (order) => {
  const there = await chrome.runtime.getContexts({ contextTypes: ['OFFSCREEN_DOCUMENT'] })
  if (!there.length) {
    const why = { reasons: ['CLIPBOARD'], justification: 'Copying and pasting for the application.' }
    await chrome.offscreen.createDocument({ url: 'clipboard.html', ...why })
  }
  return chrome.runtime.sendMessage(order)
}`

export function createClipboard(inside: Inside): Clipboard {
  let turn: Promise<unknown> = Promise.resolve()

  /** One after the other: what is read is what was written last. */
  function order(given: { write: string } | { read: true }): Promise<unknown> {
    const answer = turn.then(async () => {
      const late = pause(inside.clock, patienceMs).then(() => null)
      const got = await Promise.race([inside.extension(ask, given), late])
      if (got === null || got === false) throw new Error('The clipboard could not be reached.')
      return got
    })
    turn = answer.catch(() => {})
    return answer
  }

  return {
    async writeText(text) {
      await order({ write: text })
    },
    readText: async () => (await order({ read: true })) as string,
  }
}
