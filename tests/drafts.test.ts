import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright'
import { expect, test } from 'vitest'
import { build } from 'vite'
import type { Application } from './helpers/application.ts'
import { placeForTest, startForTest } from './helpers/forTest.ts'
import { commandOf, until } from './helpers/processes.ts'

/** The field and all that it stands on, as one script. */
async function writingScript() {
  const built = await build({
    root: fileURLToPath(new URL('..', import.meta.url)),
    configFile: false,
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, minify: false, lib: { entry: 'tests/pages/writing.ts', formats: ['iife'], name: 'unused' } },
  })
  const [result] = [built].flat()
  if (!result || !('output' in result)) throw new Error('Nothing was built')
  return result.output[0].code
}

interface Writing {
  text: string
  queue: { items: { text: string }[]; paused: boolean }
  isKept: boolean
  failed: string[]
}

const script = writingScript()

/** A window in which one can write, once it has what was written before. */
async function openWriting(page: Page) {
  await page.getByRole('textbox', { name: 'Message' }).waitFor()
  await page.evaluate(await script)
  return {
    page,
    field: page.getByRole('textbox', { name: 'Draft' }),
    read: () => page.evaluate('writing()') as Promise<Writing>,
  }
}

/** Playwright gives a page up that has crashed; who looks anew finds the one that came in its place. */
async function lookAnew({ output }: Application) {
  const address = /^Debugging: (http:\S+)$/m.exec(output())![1]!
  const browser = await chromium.connectOverCDP(address)
  const find = () =>
    browser
      .contexts()[0]!
      .pages()
      .find((page) => page.url().startsWith('https://ridavuz.invalid/'))
  return until('the page is back', find)
}

test('whenever the page is killed while somebody types, their words are there again', async () => {
  const place = placeForTest()
  const application = await startForTest(place)
  let writing = await openWriting(application.page)
  let text = ''
  for (let round = 0; round < 3; round++) {
    const { page, field } = writing
    await field.press('End')
    const typed: { at: number; length: number }[] = []
    const killAt = Date.now() + 300 + Math.random() * 700
    while (Date.now() < killAt) {
      const letter = 'abcdefghij'[text.length % 10]!
      await page.keyboard.type(letter)
      text += letter
      typed.push({ at: Date.now(), length: text.length })
    }
    const pages = place.processes().filter((pid) => {
      const command = commandOf(pid)
      return command.includes(' --type=renderer') && !command.includes(' --extension-process')
    })
    for (const pid of pages) process.kill(pid, 'SIGKILL')
    const safe = typed.findLast(({ at }) => at < Date.now() - 250)?.length ?? 0

    const dialog = await until('the question', () =>
      application.context.pages().find((other) => other.url().includes('message.html')),
    )
    await dialog.getByRole('button', { name: 'Reload' }).click()
    writing = await openWriting(await lookAnew(application))
    await until(`round ${round}: the words are back`, async () => (await writing.read()).text.length >= safe)
    const back = (await writing.read()).text
    expect(text.startsWith(back), `round ${round}: "${text}" begins with "${back}"`).toBe(true)
    text = back
  }
  expect(await application.quit()).toBe(0)
})

/** As the page does it itself; Playwright's way counts as closing the window. */
async function reload(page: Page) {
  const arrived = page.waitForEvent('load')
  await page.evaluate('void setTimeout(() => location.reload())')
  await arrived
}

test('two windows write to one draft, and what waits in one of them waits in the other too', async () => {
  const application = await startForTest(placeForTest())
  await application.page.getByText('Engine ready in').waitFor()
  await application.page.evaluate('ridavuz.newWindow()')
  await until('the second window', () => application.pages().length === 2)
  const windows = await Promise.all(application.pages().map(openWriting))
  const [here, there] = windows
  const agree = (text: string) =>
    until(`both show "${text}"`, async () =>
      (await Promise.all(windows.map(({ read }) => read()))).every((w) => w.text === text),
    )

  await here!.field.pressSequentially('Hello')
  await agree('Hello')
  await there!.field.press('End')
  await there!.field.pressSequentially(' there')
  await agree('Hello there')

  await Promise.all([here!.field.pressSequentially(' one two three'), there!.field.pressSequentially(' four five six')])
  const all = await until('both agree', async () => {
    const [mine, theirs] = await Promise.all(windows.map(({ read }) => read()))
    return mine!.isKept && theirs!.isKept && mine!.text === theirs!.text && mine!.text
  })
  for (const word of 'Hello there one two three four five six'.split(' ')) expect(all).toContain(word)

  await here!.field.fill('Later')
  await agree('Later')
  await here!.page.getByRole('button', { name: 'Send later' }).click()
  await agree('')
  const waiting = { items: [{ text: 'Later' }] }
  await until('it waits in the other window', async () => (await there!.read()).queue.items.length === 1)
  expect((await here!.read()).queue).toMatchObject({ ...waiting, paused: false })
  expect((await there!.read()).queue).toMatchObject({ ...waiting, paused: true })

  await reload(here!.page)
  const again = await openWriting(here!.page)
  await until('it is back', async () => (await again.read()).queue.items.length === 1)
  expect((await again.read()).queue).toMatchObject({ ...waiting, paused: true })
  expect(await application.quit()).toBe(0)
})

test('a page that may store nothing starts, and says which words it can’t keep', async () => {
  const application = await startForTest(placeForTest())
  const { page } = application
  await page.addInitScript(() => {
    for (const name of ['localStorage', 'sessionStorage', 'indexedDB']) {
      Object.defineProperty(window, name, {
        get() {
          throw new DOMException('denied', 'SecurityError')
        },
      })
    }
  })
  await reload(page)
  const { field, read } = await openWriting(page)
  await field.pressSequentially('Words')
  const scope = '["writer","conversation"]'
  await until('it says so', async () => (await read()).failed.includes(`draft:${scope}`))
  expect(await read()).toMatchObject({ text: 'Words', isKept: false })
  expect(await application.quit()).toBe(0)
})
