/*
 * Sends real key presses and clicks through the X display to a running shell and checks who acts
 * on them: the page, the shell, the menu or the browser. All tests share one shell and one window,
 * so each must leave the zoom, the keyboard layout and the number of windows as it found them. The
 * page records the keys it hears in `heard`, the host records what ran in `ran`, and both are
 * emptied before each test. Since keys take effect some time after they are sent, results are
 * mostly polled for.
 */
import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ShellWindow } from '#desktop/shell.ts'
import { startTestShell, type TestShell } from './testShell.ts'

/**
 * Each key is noted as key, id of its target and whether it was already prevented, as in 'n field
 * false'. Modifiers alone are left out, so one combination makes one entry. A test sets `taken` to
 * make the page claim a key.
 */
const page = `<!doctype html><title>Page</title><style>body { margin: 0; color: white } a { display: block; height: 40px }</style>
  <a href="/frame">Link</a>
  <input id="field"><iframe id="frame" sandbox="allow-scripts" src="/frame"></iframe>
  <script>
    globalThis.heard = []
    globalThis.taken = ''
    addEventListener('keydown', (event) => {
      if (/Control|Shift|Alt/.test(event.key)) return
      heard.push([event.key, event.target.id, event.defaultPrevented].join(' '))
      if (taken === event.key) event.preventDefault()
    })
  </script>`
const frame = '<!doctype html><body style="background: white"><input style="width: 90%">'

let desktop: TestShell
let window: ShellWindow
const ran: string[] = []

beforeAll(async () => {
  desktop = await startTestShell({ '/': page, '/frame': frame })
  const { app, menus } = desktop.shell
  const run = (name: string) => () => void ran.push(name)
  menus.setApplication([
    {
      label: 'File',
      items: [
        { id: 'app.new', label: 'New', accelerator: 'CmdOrCtrl+N', run: run('new') },
        { id: 'app.settings', label: 'Settings', accelerator: 'CmdOrCtrl+,', run: run('settings') },
        { role: 'quit' },
      ],
    },
    { label: 'View', items: [{ role: 'reset_zoom' }, { role: 'zoom_in' }, { role: 'zoom_out' }] },
  ])
  // Quitting and closing are noted and refused, so a key that asks for either doesn't end the
  // window that later tests need.
  app.onQuitRequest((request) => {
    ran.push('quit')
    request.refuse()
  })
  await app.start()
  window = await desktop.open()
  window.onClose((request) => {
    ran.push('close')
    request.refuse()
  })
  // Keys go to whatever window has the focus on the display, so none may be sent before this one
  // has it.
  await vi.waitFor(() => expect(window.focused).toBe(true))
}, 60_000)
afterAll(() => desktop.end())
beforeEach(async () => {
  // The array is emptied in place, because the callbacks above push into this same one.
  ran.length = 0
  await window.page.call("() => { heard.length = 0; taken = ''; field.value = ''; field.focus() }")
})

const person = (...command: string[]) =>
  execFileSync(command[0]!, command.slice(1), { env: { ...process.env, DISPLAY: desktop.display.name } }).toString()
const press = (...keys: string[]) => person('xdotool', 'key', '--clearmodifiers', '--delay', '60', ...keys)
const heard = () => window.page.call('() => heard')
const { poll } = expect

/** In the middle of an element, on the screen. */
async function click(id: string, ...before: string[]) {
  // The page knows positions inside its viewport, the mouse needs them on the screen. For y, the
  // difference between outer and inner height is added too: a middle at 20 with screenY 0, outer
  // height 640 and inner height 600 gives 60.
  const [x, y] = (await window.page.call(
    `(id) => {
      const { x, y, width, height } = document.querySelector(id).getBoundingClientRect()
      return [x + width / 2, y + height / 2].map((at, axis) => Math.round(at + (axis ? screenY + outerHeight - innerHeight : screenX)))
    }`,
    [id],
  )) as [number, number]
  // The words before the click are repeated after it with 'down' turned into 'up', so 'keydown
  // ctrl' is followed by 'keyup ctrl' and no key stays held for the next test.
  person(
    'xdotool',
    'mousemove',
    `${x}`,
    `${y}`,
    ...before,
    'click',
    '1',
    ...before.map((word) => word.replace('down', 'up')),
  )
}

test('the page hears what a browser would keep, and the browser does nothing', async () => {
  const keys = 'ctrl+n ctrl+shift+n ctrl+t ctrl+w ctrl+p ctrl+f ctrl+j ctrl+o F1 F7 shift+Escape ctrl+r F5'.split(' ')
  press(...keys)
  await poll(heard).toHaveLength(keys.length)
  expect(await heard()).toContain('n field false')
  expect(person('wmctrl', '-l').trim().split('\n')).toHaveLength(1)
  expect(await window.page.call('() => [document.hasFocus(), document.activeElement.id]')).toEqual([true, 'field'])
  // Empty means that Ctrl+N did not run the menu's 'New' by its accelerator, and Ctrl+W did not
  // ask the window to close.
  expect(ran).toEqual([])
})

test('the shell runs its few keys, unless the page took them', async () => {
  press('ctrl+comma', 'ctrl+q', 'ctrl+plus')
  await poll(() => [ran, window.page.zoom]).toEqual([['settings', 'quit'], 1.1])
  press('ctrl+0')
  await poll(() => window.page.zoom).toBe(1)
  await window.page.call("() => { taken = ',' }")
  press('ctrl+comma', 'ctrl+q')
  // The page took the comma, so only Ctrl+Q adds an entry. As it was pressed after the comma, its
  // arrival also shows that the comma had its turn.
  await poll(() => ran).toEqual(['settings', 'quit', 'quit'])
})

test('on a French keyboard, the minus on the key of the 6 zooms out', async () => {
  // Registered before the layout changes, so that a failing test doesn't leave the French one to
  // those after it.
  onTestFinished(() => void person('setxkbmap', 'us'))
  person('setxkbmap', 'fr')
  // X knows the key by this number.
  press('ctrl+15')
  await poll(() => window.page.zoom).toBe(0.9)
  press('ctrl+0')
  await poll(() => window.page.zoom).toBe(1)
  expect(await heard()).toEqual(['- field false', '0 field false'])
})

test('editing keys edit', async () => {
  press('a', 'b', 'ctrl+a', 'ctrl+x', 'c', 'ctrl+v', 'ctrl+v', 'ctrl+z', 'Left', 'd')
  // 'ab' is cut, 'c' is typed, two pastes make 'cabab', and undo takes one back to 'cab'. Left
  // puts the caret before the 'b', where 'd' gives 'cadb'.
  await poll(() => window.page.call('() => field.value')).toBe('cadb')
})

test.each(['F10', 'Alt_L'])('%s opens the menu', async (key) => {
  press(key)
  // The host is asked for the menu first; until it has the focus, keys go to the field.
  await poll(() => window.page.call('() => document.activeElement === field')).toBe(false)
  press('Down', 'Return')
  await poll(() => ran).toEqual(['new'])
})

test('a frame of others hands on what it leaves, as keys of its element, and keeps what is typed', async () => {
  await click('#frame')
  await poll(() => window.page.call('() => document.activeElement.id')).toBe('frame')
  press('a', 'ctrl+a', 'ctrl+k', 'F6', 'Escape', 'ctrl+comma')
  // The 'a' and Ctrl+A are missing because the field in the frame uses them. The others arrive
  // with the iframe element as their target.
  await poll(heard).toEqual(['k frame false', 'F6 frame false', 'Escape frame false', ', frame false'])
  await poll(() => ran).toEqual(['settings'])
})

test('a link opened with Ctrl opens no window', async () => {
  // Listening begins before the click, so the refusal can't come too early to be heard.
  const refused = new Promise((done) => void desktop.shell.network.onRefused(done))
  await click('a', 'keydown', 'ctrl')
  expect(await refused).toMatchObject({ what: 'window', url: 'app://ridavuz/frame' })
  await poll(() => person('wmctrl', '-l').trim().split('\n')).toHaveLength(1)
  expect(window.page.url).toBe('app://ridavuz/')
})

test('a gesture is a press by the person, in that page', async () => {
  await window.page.call("() => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))")
  const second = await desktop.open()
  // The new window has had no press, and the key event made by script in the first page doesn't
  // count for it.
  expect(await second.page.hasGesture()).toBe(false)
  await second.destroy()
  // Closing the second window gives the focus back only after a while; a key sent sooner could
  // miss this page.
  await poll(() => window.focused).toBe(true)
  press('a')
  await poll(() => window.page.hasGesture()).toBe(true)
})
