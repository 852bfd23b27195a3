/** A main window as a person uses it: things are found by their roles and names. */
import type { Page } from 'playwright'
import { until } from './processes.ts'

export type MainWindow = ReturnType<typeof windowOf>

export function windowOf(page: Page) {
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  const composer = page.getByRole('textbox', { name: 'Message', exact: true })
  const transcript = page.getByRole('region', { name: 'Session', exact: true })
  const sidebar = page.getByRole('navigation', { name: 'Sidebar' })
  /** The row of a conversation. The Vuzez's own says what that is about, too. */
  const session = (title: string) => sidebar.locator('[data-sessions]').getByRole('button', { name: title }).first()
  const queue = page.getByRole('listitem', { name: /^Queued message: / })

  /**
   * The rows that are drawn, each as "kind: words" ("person: list", "reply: This folder is empty.", "tools: …"), without
   * the lines that tell the day. A long transcript draws only what is near the view.
   */
  const rows = () =>
    transcript.locator('[data-cell-id]:not([data-kind="day"])').evaluateAll((cells) =>
      cells.map((cell) => {
        const words = cell.cloneNode(true) as HTMLElement
        // A message's buttons and times differ by who looks, and when. Nobody sees what is hidden.
        for (const actions of words.querySelectorAll('article [role="toolbar"], time, [hidden]')) actions.remove()
        return `${cell.getAttribute('data-kind')}: ${words.textContent.replace(/\s+/g, ' ').trim()}`
      }),
    )

  /** No turn runs, as far as this window knows. */
  const idle = () => button('Send').waitFor()

  /** Answers once the words have left the field. They are on their way then, and come back if nobody takes them. */
  async function send(text: string, key = 'Enter') {
    await composer.fill(text)
    await composer.press(key)
    await until(`"${text}" has left the field`, async () => (await composer.inputValue()) === '')
  }

  /** The agent has had the last word, and the composer knows that the message has arrived. */
  async function answered() {
    await until('a reply', async () => (await rows()).at(-1)?.startsWith('reply:'))
    await idle()
    await page.locator('[data-send][aria-busy]').waitFor({ state: 'detached' })
  }

  return {
    page,
    button,
    composer,
    transcript,
    sidebar,
    session,
    /** The band above the composer, with "Allow once" and "Deny". */
    approval: page.getByRole('region', { name: 'Needs your approval' }),
    /** The messages that wait for the running turn to end. */
    queue,
    title: page.getByRole('navigation', { name: 'Where you are' }).getByRole('heading'),
    draft: () => composer.inputValue(),
    /** The words of the messages that wait. */
    queued: () =>
      queue.evaluateAll((items) => items.map(({ ariaLabel }) => ariaLabel!.replace('Queued message: ', ''))),
    rows,
    send,
    idle,
    answered,
    /** The Engine has answered for the folder: the window asks about it, or offers what to do in it. */
    ready: () =>
      button('Trust this folder')
        .or(button(/^Permissions: /))
        .waitFor(),
    async trust() {
      await button('Trust this folder').click()
      await button(/^Permissions: /).waitFor()
    },
    /** A turn runs. */
    working: () => button('Stop').waitFor(),
    /** Sends a message that needs no approval, and waits for the end of its reply. */
    async talk(text: string) {
      await send(text)
      await until(`"${text}" stands there`, async () => (await rows()).findLast(isPerson) === `person: ${text}`)
      await answered()
    },
    /** Goes to a conversation by its row in the sidebar. */
    async open(title: string) {
      await session(title).click()
      await transcript.waitFor()
    },
    /** To a page by its address, which begins with "#/". */
    go: (hash: string) => page.evaluate((hash) => void (location.hash = hash), hash),
    /** As the application does it: what was written is kept before. Playwright's way counts as closing the window. */
    async reload() {
      const arrived = page.waitForEvent('load')
      await page.evaluate('void setTimeout(() => ridavuz.reload())')
      await arrived
    },
  }
}

const isPerson = (row: string) => row.startsWith('person:')

/** Where a window stands on the screen, after it was moved if that is asked for. */
export async function placeOf(page: Page, to?: { left: number; top: number; width: number; height: number }) {
  const browser = await page.context().newCDPSession(page)
  const { windowId } = await browser.send('Browser.getWindowForTarget')
  if (to) await browser.send('Browser.setWindowBounds', { windowId, bounds: to })
  const { left, top, width, height } = (await browser.send('Browser.getWindowBounds', { windowId })).bounds
  return { left, top, width, height }
}

/** Or brings it back. */
export async function minimize(page: Page, windowState: 'minimized' | 'normal' = 'minimized') {
  const browser = await page.context().newCDPSession(page)
  const { windowId } = await browser.send('Browser.getWindowForTarget')
  await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
}
