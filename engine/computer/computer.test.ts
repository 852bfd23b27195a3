/*
 * Drives the computer tool as a model would, with real programs on a real screen. `begin` makes a
 * fake turn for a thread, whose `call` runs one action and whose `seen` looks again until a text
 * is there. Turns within a test share one computer and one folder, so two threads compete for the
 * same screen, and aborting `over` ends a turn's claim to it. After each test the computer ends
 * before the folder is removed, as its programs work in there.
 */
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { createFakeTurn } from '#engine/agent/fakeTurn.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { virtualDisplay } from '../../scripts/setup/display.mjs'
import { type Computer, createComputer } from './computer.ts'
import { createComputerTool } from './tool.ts'

let at: Fixture
let computer: Computer
beforeEach(() => {
  at = createFixture()
  computer = createComputer({ workspaces: at.workspaces, clock: systemClock, titleOf: (thread) => `Talk ${thread}` })
})
afterEach(async () => {
  await computer.end()
  at.remove()
})

/**
 * Only the name is used: the screen's shell puts scripts with the browsers' names first in PATH,
 * and these add the flags that make pages readable. A full path would go past them.
 */
const browser = basename(process.env.RIDAVUZ_BROWSER ?? 'chromium')

function begin(threadId: string) {
  const over = new AbortController()
  const fake = createFakeTurn({ workspace: at.folder, prompt: '' })
  const turn = Object.assign(fake.turn, { threadId, signal: over.signal })
  const { toolsFor } = createComputerTool({
    ...{ computer, workspaces: at.workspaces, clock: systemClock },
    person: { act: async () => null },
  })
  const call = async (action: string, more: object = {}) => {
    const [tool] = await toolsFor(turn)
    return tool!.run({ id: 'call', input: { action, ...more }, turn })
  }
  /** A busy computer may show it later. */
  async function seen(pattern: RegExp, first: string) {
    let text = first
    for (let tries = 0; !pattern.test(text) && tries < 20; tries++) {
      // No wait helps then, and it is told only once.
      expect(text).not.toContain('ended with exit code')
      // Both texts are searched, so a failure that only `wait` tells is noticed too.
      text = `${(await call('wait', { amount: 2 })).text}\n${(await call('look')).text}`
    }
    expect(text).toMatch(pattern)
    return pattern.exec(text)!
  }
  return { call, seen, rows: fake.rows, over, toolsFor: () => toolsFor(turn) }
}

test('fills in a form by its words, and leads nowhere else', { timeout: 120_000 }, async () => {
  at.write(
    'form.html',
    `<title>Order</title><label>Name <input></label><input type="password" value="hidden" aria-label="Code"><button
      onclick="document.body.append('Thanks, ' + document.querySelector('input').value)">Send</button>`,
  )
  const { call, seen, rows, over } = begin('one')
  const { text } = await call('open', { text: `${browser} --app=file://${at.folder}/form.html` })
  // The match begins with the whole text, which is skipped. `x` and `y` are strings of digits and
  // go to `click` like that.
  const [, x, y] = await seen(/entry “Name” at (\d+),(\d+)/, text)
  await call('click', { x, y })
  await call('type', { text: 'Ada Žižková, “ü” Ω' })
  expect((await call('keys', { text: 'Tab Next' })).text).toContain('There is no key “Next”')
  // From “Name” the first Tab leads to “Code” and the second to “Send”. That works only if the
  // refused keys before pressed nothing, not even their valid Tab: with one more, Enter would miss
  // the button.
  const { text: after } = await call('keys', { text: 'Tab Tab Enter' })
  await seen(/Thanks, Ada Žižková, “ü” Ω/, after)
  expect((await call('look')).text).not.toContain('hidden')
  expect((await call('look', { picture: true })).images).toHaveLength(1)
  const asked = rows.flatMap((row) => (row.asked?.kind === 'command' ? [row.asked.grantKey] : []))
  expect(new Set(asked.map((key) => key.split(' ')[0]))).toEqual(new Set(['open@screen', 'use@screen']))

  const shown = await call('open', { text: 'ls /tmp/.X11-unix >there; echo "$HOME" >>there; exit 3' })
  expect(shown).toMatchObject({ failed: true, text: expect.stringContaining('exit code 3') })
  // A single socket, numbered from 100 to 199, means that programs in there see one display and
  // not the person's. The home is the one that `beginning` sets.
  expect(readFileSync(join(at.folder, 'there'), 'utf8')).toMatch(/^X1\d\d\n\/tmp\/home\n$/)

  const other = begin('two')
  expect((await other.call('look')).text).toContain('“Talk one” is at work on the screen')
  // `take` turns another thread away only until the holder's signal is aborted. Then it ends the
  // old screen before it starts a new one, so nothing that was open is carried over.
  over.abort(new Error('over'))
  // Another conversation finds it empty.
  expect((await other.call('look')).text).not.toContain('Thanks')
})

test('drags and scrolls, and finds no way out by the desktop or another display', { timeout: 120_000 }, async () => {
  const { call, seen } = begin('one')
  const pictureAfter = async (button: string) => {
    await call('click', { x: 600, y: 400, button })
    return (await call('look', { picture: true })).images![0]!.dataBase64
  }
  const desktop = await pictureAfter('left')
  // Both clicks hit the same point, so the two pictures can differ only by what the right button
  // brings up. They are compared as a boolean to keep long base64 out of a failure's message.
  expect((await pictureAfter('right')) === desktop, 'no menu opens').toBe(true)

  // The page tells what the mouse did. Moves count only while a button is held, so more than 4
  // points means the press, the release and at least three moves between them.
  at.write(
    'board.html',
    `<title>Board</title><body style="height: 5000px; user-select: none"><p style="position: fixed">Ready<script>
      const say = (text) => (document.querySelector('p').textContent = text)
      let way = []
      onmousedown = onmousemove = onmouseup = ({ type, screenX, screenY, buttons }) => {
        if (type === 'mousedown') way = []
        if (type !== 'mousemove' || buttons) way.push([screenX, screenY])
        if (type === 'mouseup') say('From ' + way[0] + ' to ' + way.at(-1) + (way.length > 4 ? ' by many steps' : ''))
      }
      onscroll = () => say(scrollY > 0 ? 'Further down' : 'Back at the top')
    </script>`,
  )
  await seen(/Ready/, (await call('open', { text: `${browser} --app=file://${at.folder}/board.html` })).text)
  // On a busy computer a browser that has just come up overlooks the first ones.
  let way = ''
  // A drag can be repeated freely, since each press empties `way`.
  for (let tries = 0; tries < 10 && !way.includes('From 300,300 to 700,500 by many steps'); tries++) {
    await call('drag', { x: 300, y: 300, to_x: 700, to_y: 500 })
    way = (await call('look')).text
  }
  expect(way).toContain('From 300,300 to 700,500 by many steps')
  await seen(/Further down/, (await call('scroll', { x: 600, y: 400, amount: 5 })).text)
  // Nine back after five on is more than enough, as the page stops at 0.
  await seen(/Back at the top/, (await call('scroll', { amount: -9 })).text)
  await expect(call('drag', { x: 300, y: 300 })).resolves.toMatchObject({ failed: true })

  const display = await virtualDisplay()
  onTestFinished(display.end)
  const socket = `/tmp/.X11-unix/X${display.name.slice(1)}`
  const reach = `require('net').connect(process.argv[1]).on('error', () => process.exit(7))`
  // Without this, exit code 7 could simply mean that no such socket exists. It is there outside,
  // so the failure comes from the fence.
  expect(existsSync(socket)).toBe(true)
  const shown = await call('open', { text: `"${process.execPath}" -e "${reach}" ${socket}` })
  expect(shown).toMatchObject({ failed: true, text: expect.stringContaining('exit code 7') })
})

test('is not there for those who may change nothing, and the person’s not while they don’t want that', async () => {
  const { toolsFor, call, rows } = begin('one')
  const [tool] = await toolsFor()
  const { text, failed } = await call('look', { screen: 'person' })
  expect([text, failed]).toEqual([expect.stringContaining('Computer Use is off'), true])
  expect(JSON.parse(rows[0]!.end!.detail!)).toMatchObject({ ok: false, error: { code: 'app_setup_required' } })
  expect(JSON.stringify([tool!.name, tool!.description, tool!.input]).length).toBeLessThan(2000)
  // The tool was there a moment ago in this same turn. `toolsFor` has to go by the rights as they
  // are now, not by its earlier answer.
  at.write('.ridavuz/sandbox.toml', 'extends = "read-only"\n')
  expect(await toolsFor()).toEqual([])
})
