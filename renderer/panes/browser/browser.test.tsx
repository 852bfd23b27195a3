/*
 * Runs the browser pane in a real page against a fake host, and checks what the person sees as
 * well as what the host is told. A test sets fields on the fake, such as `pages`, `active` or
 * `more`, and calls `tell()` to have the pane hear of it. Much of this arrives later, so the tests
 * poll for a visible result before they go on; a plain `expect` follows only where the result is
 * already settled.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { PortListener } from '#core/records/terminals.ts'
import { setActiveComposer } from '#renderer/foundation/kept/composer.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import { openInSideBrowser } from '#renderer/shell/stores/workPane.ts'
// Here already, so that no test has to wait for it.
import './BrowserPane.tsx'
import { createFakeBrowser, showFakeView } from './testing/fakeBrowser.ts'

/**
 * `prepare` runs before the panel is shown, so what it sets is there when the pane first asks the
 * host. `more.host` can add further parts, such as ports, beside the browser.
 */
async function showBrowser(
  prepare?: (browser: ReturnType<typeof createFakeBrowser>) => void,
  more: Parameters<typeof showPanel>[0] = {},
) {
  const browser = createFakeBrowser()
  const view = showFakeView()
  prepare?.(browser)
  const shown = await showPanel({ ...more, host: { browser: browser.api, ...more.host } })
  tab('browser').click()
  // The pane has been drawn once a tab stands in its strip; the tests may look for things from
  // here on.
  await expect.poll(() => one('[data-browser-tab]')).not.toBeNull()
  return { ...shown, browser, view }
}

const address = page.getByRole('textbox', { name: 'Address' })
const tabNames = () => [...document.querySelectorAll('[data-browser-tab]')].map(({ textContent }) => textContent)
const current = () => one('[data-browser-tab][aria-pressed="true"]')?.textContent
/**
 * Takes the keys for the page, and is null while no page is drawn. Like the others it looks anew
 * at each call, since the elements come and go.
 */
const field = () => one<HTMLTextAreaElement>('[data-browser-field]')
/**
 * The way of a link elsewhere in the window: through the pending address, not through the address
 * field.
 */
const follow = (url: string) => openInSideBrowser(() => {}, url)

it('goes where the person writes, and the keys go on in the page', async () => {
  const { browser, view } = await showBrowser()
  await expect.element(address).toHaveFocus()
  await userEvent.keyboard('a.org/one{Enter}')
  await expect.poll(() => document.activeElement === field()).toBe(true)
  await expect.element(address).toHaveValue('https://a.org/one')
  expect(tabNames()).toEqual(['Page /one'])

  // Escape belongs to the page here. With Control held, `f` reaches it and `b` doesn't.
  await userEvent.keyboard('c{Escape}{Control>}bf{/Control}')
  // Keeps the keys going down; releases and pointer input fall out as empty lists.
  const keys = view.inputs.flatMap((input) => (input.kind === 'key' && input.type === 'down' ? input.key : []))
  expect(keys).toEqual(['c', 'Escape', 'Control', 'f'])
  // The way out of the page by keyboard, since Escape doesn't lead there.
  await userEvent.keyboard('{F6}')
  expect(document.activeElement).not.toBe(field())

  await address.fill('nowhere at all')
  // In the address field Escape takes back what was written, and the count below shows that
  // nothing was loaded for it.
  await userEvent.keyboard('{Escape}')
  await expect.element(address).toHaveValue('https://a.org/one')
  expect(browser.steps().filter(({ op }) => op === 'navigate')).toHaveLength(1)
})

it('a link opens its own page, whatever the host has kept of an earlier one', async () => {
  const { browser } = await showBrowser((browser) => {
    // The host has a page from before, which must remain as a tab of its own beside the link.
    browser.active = 'tab-2'
    browser.pages.set('tab-2', 'http://old.org/old')
  })
  await expect.poll(tabNames).toEqual(['Page /old'])
  follow('http://new.org/new')
  await expect.poll(tabNames).toEqual(['Page /old', 'Page /new'])
  expect(browser.pages.get(browser.active)).toBe('http://new.org/new')

  // `old` and `new` are two, and `c` to `h` fill the strip to eight. `i` finds no room and
  // replaces `h`, which was in front.
  for (const name of ['c', 'd', 'e', 'f', 'g', 'h', 'i']) {
    follow(`http://new.org/${name}`)
    await expect.poll(current).toBe(`Page /${name}`)
  }
  // The ninth has taken the place of the one that was in front.
  expect(tabNames()).toHaveLength(8)
  expect(tabNames()).not.toContain('Page /h')
  expect(browser.pages.get(browser.active)).toBe('http://new.org/i')
})

it('lists what the agent opens, but leaves a page in which somebody is typing', async () => {
  const { browser } = await showBrowser()
  follow('http://a.org/mine')
  await expect.poll(tabNames).toEqual(['Page /mine'])
  const own = browser.active
  // What the host does when the agent opens a page: it puts that page in front, names it under
  // `opened` and tells of it.
  const opens = (id: string, url: string) => {
    browser.active = id
    browser.pages.set(id, url)
    browser.more = { opened: [{ id, url, title: `Page ${new URL(url).pathname}` }] }
    browser.tell()
  }
  opens('own-0-1', 'http://b.org/agent')
  await expect.poll(current).toBe('Page /agent')
  // The host names the agent's page no longer and has the person's own in front again, so the
  // agent's tab leaves the strip.
  browser.more = {}
  browser.active = own
  browser.tell()
  await expect.poll(tabNames).toEqual(['Page /mine'])

  field()!.focus()
  // One key in the page is enough to count as typing. The agent's next page is then listed without
  // coming to the front.
  await userEvent.keyboard('x')
  opens('own-0-2', 'http://b.org/again')
  await expect.poll(tabNames).toEqual(['Page /mine', 'Page /again'])
  expect(current()).toBe('Page /mine')
  // The fake had moved on to the agent's page, so this shows that the pane has sent it back.
  await expect.poll(() => browser.active).toBe(own)

  // An address half written protects the tab in the same way, and the text has to survive.
  await address.fill('http://c.org/half')
  opens('own-0-3', 'http://b.org/third')
  await expect.poll(tabNames).toEqual(['Page /mine', 'Page /third'])
  await expect.poll(() => browser.active).toBe(own)
  await expect.element(address).toHaveValue('http://c.org/half')
})

it('a page that began anew lists the tabs again that the host has kept', async () => {
  const label = (name: string) => ({ id: name, url: `http://a.org/${name}`, title: `Page /${name}` })
  await showBrowser((browser) => {
    browser.active = 'front'
    browser.pages.set('front', 'http://a.org/front')
    // Two lists from the host, one for pages that were opened and one for those behind; both have
    // to appear as tabs.
    browser.more = { opened: [label('agent')], behind: [label('mine')] }
  })
  // Sorted, because the order of the tabs is not what is tested.
  await expect.poll(() => tabNames().toSorted()).toEqual(['Page /agent', 'Page /front', 'Page /mine'])
  expect(current()).toBe('Page /front')
})

it('a tab that is closed by its button leaves the keyboard to the next', async () => {
  await showBrowser()
  for (const name of ['one', 'two']) {
    follow(`http://a.org/${name}`)
    await expect.poll(current).toBe(`Page /${name}`)
  }
  // The name joins the action and the tab's label, so each closing button can be told from the
  // others.
  const closing = page.getByRole('button', { name: 'Close tab · Page /two' })
  ;(closing.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  // Polled, because the focus moves a frame after the closing.
  await expect.poll(() => document.activeElement?.textContent).toBe('Page /one')
})

it('another folder begins with an empty tab, and answers of the old one are late', async () => {
  const { browser } = await showBrowser()
  follow('http://a.org/mine')
  await expect.poll(tabNames).toEqual(['Page /mine'])
  // Another generation with no pages is how the fake shows that the folder has changed.
  browser.generation = 1
  browser.pages.clear()
  browser.tell()
  await expect.poll(tabNames).toEqual(['New tab'])
  // The host has to learn the id of the new empty tab, the same one that the strip shows.
  expect(browser.last('selectTab')).toMatchObject({ url: null, tabId: one('[data-browser-tab]')!.dataset.browserTab })
})

it('out of sight it hears and shows nothing, and comes back as it was', async () => {
  const { browser, view } = await showBrowser()
  follow('http://a.org/mine')
  // One stream means that the page's view is being drawn.
  await expect.poll(() => view.streams.size).toBe(1)
  expect(browser.last('visible')).toEqual({ op: 'visible', visible: true })
  tab('overview').click()
  // Behind another panel tab neither a stream nor a listener may be left over.
  await expect.poll(() => [view.streams.size, browser.listening()]).toEqual([0, 0])
  expect(browser.last('visible')).toEqual({ op: 'visible', visible: false })
  tab('browser').click()
  await expect.poll(() => view.streams.size).toBe(1)
  // The tab is there again although nothing was opened anew.
  expect(tabNames()).toEqual(['Page /mine'])
})

it('a page’s question stands in its place: keys that were meant for the page don’t answer it, and come back there', async () => {
  const { browser } = await showBrowser()
  follow('http://a.org/mine')
  await expect.poll(field).not.toBeNull()
  // The question takes over the keyboard only if it was in the stage, so the test puts it there
  // first.
  field()!.focus()
  const asks = { id: 'q1', kind: 'prompt' as const, from: 'a.org', message: 'Your name?', text: 'Ada', again: false }
  browser.more = { question: asks }
  browser.tell()
  const answer = page.getByRole('form', { name: 'a.org' }).getByRole('textbox', { name: 'Your name?' })
  await expect.element(answer).toHaveFocus()
  // Pressed at once, within the waiting time, like a key that was on its way to the page.
  await userEvent.keyboard('{Enter}')
  expect(browser.last('answer')).toBeUndefined()
  // Enabled means that the wait is over, and the same key now counts.
  await expect.element(page.getByRole('button', { name: 'OK' })).toBeEnabled()
  expect(page.getByRole('button', { name: 'No more questions' }).query()).toBeNull()
  // The field selects its text on focus, so typing replaces `Ada` and isn't added to it.
  await userEvent.keyboard('Grace{Enter}')
  expect(browser.last('answer')).toMatchObject({ question: 'q1', accept: true, text: 'Grace' })

  // The same question with another id and kind. An alert has no field, so the keyboard goes to its
  // first button.
  browser.more = { question: { ...asks, id: 'q2', kind: 'alert', again: true } }
  browser.tell()
  await expect.element(page.getByRole('button', { name: 'OK' })).toHaveFocus()
  await page.getByRole('button', { name: 'No more questions' }).click()
  // Asking for silence is a refusal as well.
  expect(browser.last('answer')).toMatchObject({ question: 'q2', accept: false, silence: true })
  browser.more = {}
  browser.tell()
  // With the question gone, the keyboard returns to the page that had it before.
  await expect.poll(() => document.activeElement === field()).toBe(true)
})

it('a server that wasn’t there yet is asked again', async () => {
  const { browser } = await showBrowser()
  // Set before the address is entered, so the very first loading fails.
  browser.more = { problem: 'unreachable', errorCode: -102, errorDescription: 'ERR_CONNECTION_REFUSED' }
  await address.fill('http://localhost:4310')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('ERR_CONNECTION_REFUSED (-102)')).toBeVisible()
  expect(field()).toBeNull()
  // The server is there now, but nothing happens until the person presses the button.
  browser.more = {}
  await page.getByRole('button', { name: 'Try again' }).click()
  expect(browser.steps().at(-1)).toMatchObject({ op: 'reload' })
  // The button had the keyboard and vanished with the failure, so the page gets it.
  await expect.poll(() => field() !== null && document.activeElement === field()).toBe(true)
})

it('a server that begins to listen shows its page by itself', async () => {
  const listeners: PortListener[] = []
  // Each call copies the array, so an earlier answer doesn't change when a listener is added
  // later.
  const ports = { list: async () => ({ kind: 'listening' as const, listeners: [...listeners] }) }
  const { browser } = await showBrowser(undefined, { host: { ports }, listing: { workspace: '/work' } })
  browser.more = { problem: 'unreachable', errorCode: -102, errorDescription: 'ERR_CONNECTION_REFUSED' }
  await address.fill('http://localhost:4310')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('ERR_CONNECTION_REFUSED (-102)')).toBeVisible()
  // The failure has to be gone before the port appears, or the reload would meet it again.
  browser.more = {}
  listeners.push({
    ...{ port: 4310, pid: 7, name: 'node', reach: 'local', addresses: ['127.0.0.1'] },
    ...{ url: 'http://127.0.0.1:4310/', place: '/work', source: 'terminal' },
  })
  await expect.poll(field).not.toBeNull()
  // Nobody has pressed anything: the reload comes from the list of ports.
  expect(browser.steps().at(-1)).toMatchObject({ op: 'reload' })
})

it('what the pointer does reaches the page in its own measure', async () => {
  const { view } = await showBrowser()
  follow('http://a.org/')
  await expect.poll(field).not.toBeNull()
  // The place is given in pixels of the field, while the page gets fractions: a quarter of the
  // width arrives as about 0.25.
  const { width, height } = field()!.getBoundingClientRect()
  await userEvent.dblClick(field()!, { position: { x: width / 4, y: height / 2 } })
  const presses = view.inputs.filter((input) => input.kind === 'pointer' && input.type === 'down')
  // A double click is two presses, of which the second carries the count 2.
  expect(presses).toMatchObject([{ clicks: 1 }, { clicks: 2, button: 0 }])
  const [first] = presses as { x: number; y: number }[]
  expect(first!.x).toBeCloseTo(0.25, 1)
  expect(first!.y).toBeCloseTo(0.5, 1)
})

it('a picture goes into the message, with boxes or without, unless the person has gone on', async () => {
  const images: unknown[] = []
  // Keeps nothing but the pictures that reach it through `restore`.
  const composer = {
    focus() {},
    insert() {},
    restore: (_: string, more: readonly unknown[]) => void images.push(...more),
  }
  // A true PNG, because marking up decodes it into a bitmap.
  const canvas = Object.assign(document.createElement('canvas'), { width: 60, height: 40 })
  const dataBase64 = canvas.toDataURL().split(',')[1]!
  const { browser } = await showBrowser()
  follow('http://a.org/mine')
  await expect.poll(tabNames).toEqual(['Page /mine'])
  setActiveComposer(composer)
  // The active composer is shared, so it must not stay behind for other tests.
  onTestFinished(() => setActiveComposer(null))
  browser.picture = { ok: true, mime: 'image/png', dataBase64 }
  const send = page.getByRole('button', { name: 'Add picture to your message' })
  await send.click()
  await expect.poll(() => images).toEqual([{ mime: 'image/png', dataBase64 }])

  await page.getByRole('button', { name: 'Mark up the page' }).click()
  const drawing = page.getByRole('dialog').getByLabelText('Mark up the page').last()
  await expect.element(drawing).toHaveFocus()
  // The first space sets a corner in the middle, at (30, 20). The arrows move 4 pixels each, the
  // least step, to (34, 24), and the second space closes a box of 4 × 4, large enough to be kept.
  await userEvent.keyboard(' {ArrowRight}{ArrowDown} ')
  // The page goes on by itself; what is drawn on its picture stays.
  browser.pages.set(browser.active, 'http://a.org/moved')
  browser.tell()
  await expect.poll(current).toBe('Page /moved')
  await page.getByRole('dialog').getByRole('button', { name: 'Add picture to your message' }).click()
  await expect.poll(() => images).toHaveLength(2)
  // Different data for the same picture shows that the box was drawn into it.
  expect(images[1]).not.toEqual(images[0])

  let finish = () => {}
  // Holds the picture back until `finish` is called, so that the tab can change while it is being
  // taken.
  browser.api.captureScreenshot = () =>
    new Promise((done) => {
      finish = () => done({ ok: true, mime: 'image/png', dataBase64 })
    })
  await send.click()
  follow('http://a.org/next')
  await expect.poll(current).toBe('Page /next')
  finish()
  // The button is enabled again once the late picture has been dealt with; only then does the
  // count prove that it was dropped.
  await expect.element(send).toBeEnabled()
  expect(images).toHaveLength(2)
})
