/*
 * Exercises the wire between host and page in a real browser, from both of its ends. One shell and
 * one window are started for all tests; `run` evaluates code in that window's page, and the
 * handlers registered at the start answer it. Tests that reload, flood or destroy a page open a
 * second window, so that the shared one keeps its document. The order of the tests matters little,
 * but handlers added within a test must be taken off again, because a channel accepts one
 * answerer.
 */
import { type CDPSession, chromium } from 'playwright'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { startTestShell, type TestShell } from './testShell.ts'
import type { Caller, ShellWindow } from '#desktop/shell.ts'

/** A frame tells the page above what it can see. */
const frame = `<!doctype html><script>
  const found = Object.getOwnPropertyNames(globalThis).filter((name) => /^(port|post|bridge|shellWindow|_.*)$/.test(name))
  parent.postMessage([location.pathname, found], '*')
</script>`

/**
 * The script stands before the frames so that its message listener exists when they report. The
 * third frame has no source and reports nothing; the page can look into it directly.
 */
const page = `<!doctype html><title>Page</title><input type="file" id="file">
  <script>
    globalThis.found = []
    addEventListener('message', ({ data }) => found.push(data))
    // Before anything else of the page could run, the host knows the window.
    globalThis.first = port.invoke('who')
    globalThis.heard = []
    port.listen('push', (...values) => heard.push(values))
  </script>
  <iframe src="/same"></iframe><iframe src="/apart" sandbox="allow-scripts"></iframe><iframe></iframe>`

let desktop: TestShell
let window: ShellWindow
let started: { debugAddress?: string }
const prepared: ShellWindow[] = []

beforeAll(async () => {
  desktop = await startTestShell({ '/': page, '/same': frame, '/apart': frame, '/other': page }, { debugPort: 0 })
  const { bridge, app } = desktop.shell
  // Filled by `prepare`, so `known` is true in the answer to the page's first question only if
  // `prepare` ran before that question was answered.
  const known = new Set<ShellWindow>()
  bridge.handle('who', (caller: Caller) => {
    const { url, page, frame } = caller
    return { url, id: page.id, main: frame === page.mainFrame, known: known.has(page.window!) }
  })
  // Answers with the list of values, so a single value comes back as a list of one.
  bridge.handle('echo', (_, ...values) => values)
  bridge.handle('nothing', () => undefined)
  bridge.handle('fails', () => {
    throw new Error('Refused')
  })
  started = (await app.start()) as typeof started
  window = await desktop.open({
    prepare(window) {
      known.add(window)
      prepared.push(window)
    },
  })
}, 60_000)
afterAll(() => desktop.end())

const run = (source: string, ...values: unknown[]) => window.page.call(source, values)

test('the host works out who calls, from the first line of the page on', async () => {
  expect(prepared).toEqual([window])
  expect(await run('() => first')).toEqual({ url: 'app://ridavuz/', id: window.page.id, main: true, known: true })
  // Changes the address without a new document. The next answer has to show it, since the bridge
  // reads the frame's address anew for each message.
  await run("() => history.pushState(null, '', '#/deep')")
  expect(await run("() => port.invoke('who')")).toMatchObject({ url: 'app://ridavuz/#/deep' })
})

test('no frame has a way to the host, and the page leaves none for them', async () => {
  // Two of the three frames post a message. They may arrive in either order, hence the sorting
  // below.
  await expect.poll(() => run('() => found.length')).toBe(2)
  expect(await run('() => found.sort()')).toEqual([
    ['/apart', []],
    ['/same', []],
  ])
  const names = (of: string) =>
    run(`() => Object.getOwnPropertyNames(${of}).filter((name) => /^(port|post|bridge|shellWindow|_.*)$/.test(name))`)
  expect(await names('frames[2]')).toEqual([])
  expect(await names('globalThis')).toEqual(['port'])
})

test.each<[what: string, call: string, answer: unknown]>([
  [
    'values as they are',
    "port.invoke('echo', 1, 'ž\\u2028\"', null, { a: [true] })",
    [1, 'ž\u2028"', null, { a: [true] }],
  ],
  ['no value', "port.invoke('nothing').then(String)", 'undefined'],
  ['exactly the message of a refusal', "port.invoke('fails').catch((error) => error.message)", 'Refused'],
  [
    'a refusal where nobody answers',
    "port.invoke('unknown').catch((error) => error.message)",
    'Nobody answers "unknown".',
  ],
])('carries %s', async (_, call, answer) => {
  expect(await run(`() => ${call}`)).toEqual(answer)
})

// The text has 750,000 characters, and escaping the quote and line break makes that 1,250,000 in
// JSON. The answer is therefore far above the 60,000 from which the host parks it. Taking a parked
// body removes it, so fetching the same path again gives 404.
test('carries a megabyte both ways, and once only to the page that asked', async () => {
  const seen = await run(`async () => {
    const text = 'ž"\\n'.repeat(250_000)
    const [back] = await port.invoke('echo', text)
    // The browser notes a fetch only after the page has had all of it.
    const noted = () => performance.getEntriesByType('resource').filter(({ name }) => name.includes('/_parked/'))
    while (!noted().length) await new Promise((later) => setTimeout(later, 5))
    const parked = noted()
    const again = await fetch(parked.at(-1).name)
    return [back === text, parked.length, again.status, again.headers.get('access-control-allow-origin')]
  }`)
  expect(seen).toEqual([true, 1, 404, null])
})

test('is heard in the order in which it spoke, whatever the size', async () => {
  // Empties the list in place, dropping what earlier tests left.
  await run('() => void (heard.length = 0)')
  window.page.push('push', 1)
  // This and the fourth push are large enough to be parked and fetched separately, while 3 and 5
  // travel on the wire itself and could overtake them.
  window.page.push('push', 2, 'x'.repeat(300_000))
  window.page.push('push', 3)
  window.page.push('push', 4, 'x'.repeat(200_000))
  window.page.push('push', 5)
  await expect.poll(() => run('() => heard.map(([first]) => first)')).toEqual([1, 2, 3, 4, 5])
})

test('hears a page in the order in which it spoke, and others while it says something large', async () => {
  const heard: unknown[] = []
  // Serves both `handle` and `listen`, so what is sent and what is invoked lands in one list and
  // their order can be compared.
  const hear = (_: Caller, what: unknown) => void heard.push(what)
  onTestFinished(desktop.shell.bridge.handle('note', hear))
  onTestFinished(desktop.shell.bridge.listen('note', hear))
  const second = await desktop.open({ url: 'app://ridavuz/other' })
  // The second note is about 20 MB in UTF-8, which the host reads in some 77 pieces of 262,144
  // bytes. Notes 3 and 4 queue behind it, whereas the other window has its own queue and gets in
  // between.
  await run(`() => {
    port.send('note', 1)
    port.send('note', 2, 'ž'.repeat(10_000_000))
    port.invoke('note', 3, 'x'.repeat(300_000))
    port.send('note', 4)
  }`)
  await second.page.call("() => port.invoke('note', 'other')")
  await expect.poll(() => heard, { timeout: 45_000 }).toEqual([1, 'other', 2, 3, 4])

  // What a document leaves behind is not said by the next one.
  await second.page.call("() => void port.invoke('note', 'old', 'ž'.repeat(10_000_000))")
  // The reload comes while the old text is still being read. The host compares the document that
  // spoke with the present one before it passes anything on.
  await second.page.reload()
  await second.page.call("() => port.invoke('note', 'new')")
  expect(heard.slice(5)).toEqual(['new'])
  await second.destroy()
})

test('what a page says at once has a limit, and the call hears of it', async () => {
  const seen = await run(`async () => {
    const refused = await port.invoke('echo', 'x'.repeat(33_554_432)).catch((error) => error.message)
    return [refused, await port.invoke('echo', 'next')]
  }`)
  expect(seen).toEqual(['This is too much to say to the host at once.', ['next']])
})

test('a page has no room while much is on its way to it', async () => {
  const heard: unknown[] = []
  onTestFinished(desktop.shell.bridge.listen('note', (_, at) => void heard.push(at)))
  const { page, destroy } = await desktop.open({ url: 'app://ridavuz/other' })
  await page.call("() => void port.listen('push', (at) => port.send('note', at))")
  const push = (size: number) => {
    // A size of 1,000 gives 12,000 pushes, a size of 400,000 gives 30.
    for (let at = 1; at * size <= 12_000_000; at++) page.push('push', at, 'x'.repeat(size))
  }
  const hasRoom = () => Promise.race([page.room().then(() => true), Promise.resolve(false)])
  push(1_000)
  await page.room()
  // Room returns once at most 8,388,608 of roughly 12.3 million characters are unheard, so some
  // 3,800 pushes must have been noted by then.
  expect(heard.length).toBeGreaterThan(3_000)

  await expect.poll(() => heard.length).toBe(12_000)
  push(400_000)
  expect(await hasRoom()).toBe(false)
  await destroy()
  // Must settle although much was still on its way: a page that is gone counts as having room, or
  // the caller would wait forever.
  await page.room()
})

// Clearing the console releases the objects logged to it, among them the page's end of the wire.
// The host can still reach it because it took a second reference under another group.
test('survives a cleared console', async () => {
  await run('() => console.clear()')
  expect(await run("() => port.invoke('echo', 1)")).toEqual([1])
})

test('an answer for the old document never reaches the new one', async () => {
  let answer = (_: unknown) => {}
  const asked = new Promise<void>((came) => {
    const off = desktop.shell.bridge.handle('slow', () => {
      came()
      return new Promise((done) => {
        answer = done
      })
    })
    onTestFinished(off)
  })
  const second = await desktop.open({ url: 'app://ridavuz/other' })
  second.page.call("() => void port.invoke('slow')").catch(() => {})
  // The host must hold the question before the reload, or there would be no late answer to drop.
  await asked
  await second.page.reload()
  answer('stale')
  // In the new document the same number belongs to another question.
  expect(await second.page.call("() => Promise.all([first, port.invoke('echo', 'new')])")).toMatchObject([{}, ['new']])
  await second.destroy()
})

/** What a person does with files, through the door for test tools. */
async function withTools(act: (session: CDPSession) => Promise<unknown>) {
  const browser = await chromium.connectOverCDP(started.debugAddress!)
  const [context] = browser.contexts()
  await act(await context!.newCDPSession(context!.pages()[0]!))
  // Over such a connection this only detaches; the browser goes on running.
  await browser.close()
}

test('only the host learns the path of a file', async () => {
  const path = `${desktop.folder}/browser/Default/Preferences`
  expect(await run("() => port.pathForFile(new File(['x'], 'made.txt'))")).toBe('')

  await withTools(async (session) => {
    const { result } = await session.send('Runtime.evaluate', { expression: "document.querySelector('#file')" })
    await session.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId! })
  })
  expect(await run("() => port.pathForFile(document.querySelector('#file').files[0])")).toBe(path)

  await run(`() => {
    document.ondragover = (event) => event.target.id === 'file' && event.preventDefault()
    document.ondrop = (event) => { globalThis.dropped = port.pathForFile(event.dataTransfer.files[0]) }
  }`)
  const data = { items: [], files: [path], dragOperationsMask: 1 }
  await withTools(async (session) => {
    // Beside the place that takes files, a browser would open them.
    for (const at of [400, 10]) {
      // A drop needs the events in this order, since the page accepts it by cancelling `dragOver`.
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await session.send('Input.dispatchDragEvent', { type, x: at, y: at, data })
      }
    }
  })
  await expect.poll(() => run('() => dropped')).toBe(path)
  // Had the drop beside the field opened the file, the address would no longer be the
  // application's.
  expect(window.page.url).toMatch(/^app:/)
})
