/**
 * One story, told by the shell in memory and by the real one: what host services learn from the first must hold in the
 * second. It says only what both can do without a person.
 */
import { expect, test, vi } from 'vitest'
import { startTestShell } from '#desktop/chromium/testShell.ts'
import type { Shell, ShellWindow } from '#desktop/shell.ts'
import { createFakeShell } from './fakeShell.ts'

interface Stage {
  shell: Shell
  /** Lets time pass until this holds. */
  until(holds: () => boolean): Promise<void>
  /**
   * The exit code, or null while the process still runs.
   */
  ended(): number | null
}

/** Both pages do this at the start of each document. */
const realPage = `<!doctype html><title>Page</title><script>
  port.listen('greet', (...names) => port.send('heard', ...names))
  port.invoke('begin', undefined, 1).then((answer) => port.send('heard', answer), (error) => port.send('heard', error.message))
  port.invoke('nobody').catch((error) => port.send('heard', error.message))
</script>`

/**
 * Plays the story once and returns its log. Both shells go through the same steps, so each line
 * must read the same in either: no ids, no times, nothing whose order is left to chance.
 */
async function tell({ shell, until, ended }: Stage): Promise<string[]> {
  const log: string[] = []
  const say = (line: string) => void log.push(line)
  const heard: string[] = []
  // Pages as `prepare` met them. The handler of 'begin' looks its page up here, which shows that
  // both are given the same object.
  const known = new Set<unknown>()
  shell.bridge.listen('heard', (_, ...values) => heard.push(JSON.stringify(values)))
  const off = shell.bridge.handle('begin', ({ page, frame, url }, ...values) => {
    heard.push(`${known.has(page)} ${frame === page.mainFrame} ${url} ${JSON.stringify(values)}`)
    if (url.endsWith('/other')) throw new TypeError('Refused')
  })
  expect(() => shell.bridge.handle('begin', () => {})).toThrow('answered already')
  /** What pages said meanwhile has no fixed place among what the shell says. */
  const pagesSaid = async (count: number) => {
    await until(() => heard.length >= count)
    for (const line of heard.splice(0).sort()) say(line)
  }

  // Numbered by its present place in the list, so a window's number can change when another one
  // closes.
  const name = (window: ShellWindow) => `window ${shell.windows.all().indexOf(window) + 1}`
  shell.windows.onOpened((window) => say(`${name(window)} opened`))
  shell.windows.onClose((window) => say(`${name(window)} asked to close`))
  shell.app.onAllWindowsClosed(() => say('no window left'))
  shell.app.onWillQuit(() => say('will quit'))
  const open = (path: string, more: object = {}) =>
    shell.windows.open({
      url: `app://ridavuz/${path}`,
      title: 'Page',
      bounds: { x: 40, y: 40, width: 800, height: 600 },
      background: '#ffffff',
      prepare(window) {
        known.add(window.page)
        const { page } = window
        say(`${name(window)} prepared, focused ${window.focused}, loading ${page.loading}, ${page.url}`)
        // No document has begun yet, so nobody may hear this; otherwise it would turn up among the
        // lines of the first document.
        page.push('greet', 'too early')
        page.onClosed(() => say('page closed'))
        page.onCrashed(() => say(`crashed ${page.crashed}`))
        page.onZoom((factor) => say(`zoom ${factor}`))
        window.onClosed(() => say(`window closed, ${shell.windows.all().length} left`))
      },
      ...more,
    })

  const window = await open('')
  say('answered')
  await until(() => !window.page.loading)
  // Three lines for each new document: the handler's own, what came of 'begin', and the error of
  // 'nobody'.
  await pagesSaid(3)

  const value = { name: 'changed later' }
  window.page.push('greet', value, undefined)
  // Changed after the push, so that the log shows which state crossed the bridge.
  value.name = 'too late'
  window.page.push('greet', 'second')
  await pagesSaid(2)

  const main = window.page.mainFrame
  // The id of the first document. The frame object stays while its `document` changes, so
  // comparing the two tells a move within a document from a new one.
  const first = main.document
  const offNavigation = window.page.onNavigationStart(({ url, sameDocument }) =>
    say(`goes to ${url}, same ${sameDocument}`),
  )
  // Goes through `until` instead of awaiting `go()` directly: in memory a load completes only when
  // the clock is advanced, and `until` is what advances it.
  const load = async (go: () => Promise<void>) => {
    let done = false
    void go().then(() => {
      done = true
    })
    await until(() => done)
    say(`at ${window.page.url}, loading ${window.page.loading}, same document ${main.document === first}`)
  }
  await load(() => window.page.load('app://ridavuz/#/place'))
  await load(() => window.page.load('app://ridavuz/other'))
  // The handler throws for `/other`, so this time the page reports 'Refused' as what came of
  // 'begin'.
  await pagesSaid(3)
  offNavigation()
  say(`gesture ${await window.page.hasGesture()}, hash ${await window.page.call('(a) => location.hash + a', ['!'])}`)

  void window.page.crash()
  await until(() => window.page.crashed)
  // Must be lost with the crashed page. If it were kept for the next document, 'to nobody' would
  // appear in a later batch.
  window.page.push('greet', 'to nobody')
  await load(() => window.page.reload())
  say(`crashed ${window.page.crashed}`)
  await pagesSaid(3)

  const second = await open('')
  await pagesSaid(3)
  // What comes of an order is seen a moment after it was given.
  await second.minimize()
  say(`minimised ${second.minimized}`)
  // The keyboard has to return to the first window by itself; nothing here gives it the focus.
  await until(() => second.minimized && window.focused)
  await second.restore()
  await until(() => !second.minimized)
  await second.maximize()
  await until(() => second.maximized)
  say(`would stand at ${JSON.stringify(second.normalBounds)}`)
  await second.restore()
  await until(() => !second.maximized)
  await second.focus()
  await until(() => second.focused && !window.focused && shell.windows.focused === second)
  // Not awaited at once, so that `visible` can be read while the order is still under way.
  const hidden = second.hide()
  say(`visible ${second.visible}`)
  await hidden
  await until(() => window.focused)
  say(`minimised ${second.minimized}, visible ${second.visible}`)
  await second.show()
  await until(() => second.visible && second.focused)

  // Refused once, then allowed: the log shows who is asked each time, and that a refusal leaves
  // the window open.
  const offRefusal = window.onClose((request) => request.refuse())
  window.close()
  say(`closed ${window.closed}`)
  offRefusal()
  window.close()
  await until(() => window.closed)
  say(`${shell.windows.all().includes(window)}, page closed ${window.page.closed}, detached ${main.detached}`)
  await second.destroy()

  off()
  const last = await open('')
  // Two lines instead of three: with the handler gone, 'begin' fails just as 'nobody' does.
  await pagesSaid(2)
  await last.page.setZoom(1.5)
  // The same factor again, to show whether `onZoom` hears of a zoom that changes nothing.
  await last.page.setZoom(1.5)
  const offQuit = shell.app.onQuitRequest((request) => request.refuse())
  shell.app.quit()
  // Can go right after `quit`, since the request is answered inside that call. For the same reason
  // 'will quit' comes before 'quitting' in the log.
  offQuit()
  shell.app.quit()
  say('quitting')
  await until(() => ended() !== null)
  say(`ended with ${ended()}`)
  return log
}

test('the shell in memory tells what the real one tells', async () => {
  const fake = createFakeShell({
    // Does in TypeScript what `realPage` does in its script; a change to one needs the same change
    // in the other.
    script(page) {
      page.listen('greet', (...names) => void page.send('heard', ...names))
      for (const call of [page.invoke('begin', undefined, 1), page.invoke('nobody')]) {
        void call.then(
          (answer) => page.send('heard', answer),
          (error: Error) => page.send('heard', error.message),
        )
      }
    },
  })
  const inMemory = await tell({
    shell: fake,
    // `??` and not `||`: the story ends with code 0, which must not be taken for still running.
    ended: () => fake.seen.ending?.code ?? null,
    async until(holds) {
      for (let turn = 0; !holds(); turn++) {
        // Gives up after 101 steps of 20 ms, which is 2020 ms on the fake clock, and names the
        // condition that never held.
        if (turn > 100) throw new Error(`It never came to that: ${holds}`)
        await fake.clock.advance(20)
      }
    },
  })

  const desktop = await startTestShell({ '/': realPage, '/other': realPage })
  try {
    expect((await desktop.shell.app.start()).kind).toBe('ready')
    const real = await tell({
      shell: desktop.shell,
      ended: () => desktop.ending.code,
      // Real time passes here, so the condition is polled, for up to 15 seconds each time.
      until: (holds) => vi.waitFor(() => expect(holds()).toBe(true), 15_000),
    })
    expect(inMemory).toEqual(real)
  } finally {
    // Also runs when the story breaks off halfway, so that no real browser is left behind.
    await desktop.end()
  }
}, 90_000)
