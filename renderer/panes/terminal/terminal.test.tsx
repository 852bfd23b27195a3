/*
 * Drives the terminal pane in a browser against a fake host, and reads the outcome from the drawn
 * rows, the focus and what the fake has recorded. `showTerminal` puts fresh shells behind the
 * panel and opens the terminal tab. A test then types or clicks, sends events through `tell`, or
 * changes a shell's `replay` and leaves the tab and returns, so that the shell is attached anew.
 * Tests that type wait for the prompt or the focus first, because input is dropped until the
 * replay has been drawn.
 */
import { expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { TerminalEvent } from '#core/records/terminals.ts'
import { setAssistiveTech } from '#renderer/foundation/kept/appearance.ts'
import { one, showPanel, tab } from '#renderer/panes/panel/testing/panel.tsx'
import { handToTerminal } from '#renderer/shell/stores/shellCommand.ts'

/** Shells that answer what the test says. */
function createShells() {
  const listeners = new Set<(event: TerminalEvent) => void>()
  const typed: string[] = []
  const log: string[] = []
  // Tests change an entry in place to decide what the next attach will replay.
  const shells = new Map<string, { replay: string; running: boolean; place: string }>()
  const tell = (event: TerminalEvent) => {
    for (const listener of listeners) listener(event)
  }
  const api: NonNullable<HostApi['terminal']> = {
    async open(_, place) {
      const id = `shell-${shells.size + 1}`
      shells.set(id, { replay: 'ready $ ', running: true, place: place ?? '/work' })
      // Logs the place as the pane passed it, before the default applies.
      log.push(`open ${place}`)
      return { kind: 'open', id, serial: shells.size, place: place ?? '/work' }
    },
    profiles: async () => [],
    list: async () => [...shells].map(([id, { place }], at) => ({ id, serial: at + 1, running: true, place })),
    // Looks the shell up at the time of the call, so a `replay` changed by a test shows from the
    // next attach on.
    attach: async (id) => ({ ...shells.get(id)!, size: { cols: 80, rows: 24 }, trimmed: false }),
    detach: async (id) => void log.push(`detach ${id}`),
    async write(_, text) {
      typed.push(text)
      return true
    },
    resize: async () => {},
    ack: async () => {},
    clear: async (id) => void log.push(`clear ${id}`),
    close: async (id) => void shells.delete(id),
    isBusy: async () => false,
    onEvent(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  return { api, typed, log, shells, tell }
}

/**
 * Gives an empty string while no terminal is drawn, so it can be polled before the pane is there.
 */
const rows = () => one('.xterm-rows')?.textContent ?? ''

async function showTerminal({ host, ...options }: Parameters<typeof showPanel>[0] = {}) {
  const shells = createShells()
  // A `terminal` in the test's own host replaces the fake one made here. What this function
  // returns as `shells`, `typed` and `tell` then still belongs to the fake made here, so such a
  // test has to keep its own.
  const all = { terminal: shells.api, ...host }
  const shown = await showPanel({ listing: { workspace: '/work' }, host: all, ...options })
  tab('terminal').click()
  return { ...shown, ...shells }
}

it('opens a shell where the agent works, and what is typed goes there', async () => {
  const { typed, log } = await showTerminal({ listing: { workspace: '/work/.ridavuz/worktrees/one' } })
  await expect.poll(rows).toContain('ready $')
  // The fake starts without shells, so the pane has opened this one by itself, and in the agent's
  // worktree instead of the host's default.
  expect(log).toEqual(['open /work/.ridavuz/worktrees/one'])
  // Keys go to whatever has the focus, so typing must wait for the emulator's textarea.
  await expect.poll(() => document.activeElement).toBe(one('.xterm textarea'))
  await userEvent.keyboard('ls{Enter}{Control>}k{/Control}')
  // Enter arrives as a carriage return and Control+K as the control character 0x0B. That shortcut
  // belongs to the shell here, so the palette must stay closed.
  await expect.poll(() => typed.join('')).toBe('ls\r\u000b')
  expect(one('[data-palette]')).toBeNull()
})

it('tells a screen reader how to leave, and how to hear more until that is on', async () => {
  await showTerminal()
  const told = () => one('.xterm textarea')?.ariaDescription
  await expect.poll(told).toMatch(/press F6.*Screen reader support/)
  setAssistiveTech(true)
  // The setting isn't part of the panel and would reach the tests that follow; it is put back even
  // when an expectation fails.
  onTestFinished(() => setAssistiveTech(false))
  await expect.poll(told).toBe('To leave the terminal, press F6.')
})

it('a new terminal takes the focus once it hears what is typed', async () => {
  const { api, typed } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  const { attach } = api
  api.attach = async (id) => {
    // Plays a slow host. Until the replay is drawn the transport drops input, so a focus that came
    // during these 300 ms would lose the first keys.
    await new Promise((done) => setTimeout(done, 300))
    return attach(id)
  }
  await page.getByRole('button', { name: 'New terminal' }).click()
  await expect.poll(() => document.activeElement?.closest('.xterm')).not.toBeNull()
  await userEvent.keyboard('ls')
  await expect.poll(() => typed.join('')).toBe('ls')
})

it('after a restart the focus waits in the pane for the new shell', async () => {
  const { api, tell, typed } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  const { attach } = api
  // Gets its real value once `attach` is called; from then on the test decides when the host
  // answers.
  let goOn = () => {}
  api.attach = async (id) => {
    await new Promise<void>((done) => {
      goOn = done
    })
    return attach(id)
  }
  tell({ id: 'shell-1', kind: 'exit', code: 0 })
  await page.getByRole('button', { name: 'Restart' }).click()
  // The new shell can't take input while its attach is held, so the focus rests on this button and
  // isn't lost to the page.
  await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe('New terminal')
  goOn()
  await expect.poll(() => document.activeElement?.closest('.xterm')).not.toBeNull()
  await userEvent.keyboard('ls')
  await expect.poll(() => typed.join('')).toBe('ls')
})

it('where no more can be open, what is typed next still goes to a terminal', async () => {
  const { api, typed } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  // From now on the host opens nothing more, while the first shell stays as it is.
  api.open = async () => ({ kind: 'limit' })
  await page.getByRole('button', { name: 'New terminal' }).click()
  // The click has taken the focus to the button; it must return to the open terminal, or the
  // letters typed next would go nowhere.
  await expect.poll(() => document.activeElement?.closest('.xterm')).not.toBeNull()
  await userEvent.keyboard('cd')
  await expect.poll(() => typed.join('')).toBe('cd')
})

it('pictures take two columns, as shells count', async () => {
  const { tell } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  // The prompt fills columns 0 to 7, the rocket 8 and 9, and X column 10. Three backspaces lead
  // from 11 back to 8, where `ls` covers the picture and leaves the X standing.
  tell({ id: 'shell-1', kind: 'data', data: '🚀X\b\b\bls' })
  await expect.poll(rows).toContain('lsX')
})

it('questions in an old replay aren’t answered anew', async () => {
  const { typed, shells } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  // The first sequence asks for the cursor's position, the second for the kind of terminal. An
  // emulator answers both as if it were typing, so an answer would turn up in `typed`.
  shells.get('shell-1')!.replay = 'again \u001b[6n\u001b[c'
  tab('overview').click()
  // The old emulator has to be gone before the return, or the changed replay wouldn't be what is
  // drawn.
  await expect.poll(() => one('.xterm')).toBeNull()
  tab('terminal').click()
  await expect.poll(rows).toContain('again')
  expect(typed).toEqual([])
})

it('who looks elsewhere and comes back finds the same lines in view, and what was selected', async () => {
  const { shells } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  const lines = (count: number) => Array.from({ length: count }, (_, at) => `line ${at}\r\n`).join('')
  const look = async () => {
    tab('overview').click()
    await expect.poll(() => one('.xterm')).toBeNull()
    tab('terminal').click()
  }
  // Far more lines than the screen has rows, so there is something to page back through.
  shells.get('shell-1')!.replay = lines(200)
  await look()
  await expect.poll(rows).toContain('line 199')
  one('.xterm textarea')!.focus()
  await userEvent.keyboard('{Shift>}{PageUp}{PageUp}{/Shift}')
  await expect.poll(rows).not.toContain('line 199')
  const seen = rows()
  await userEvent.dblClick(one('.xterm-screen')!, { position: { x: 10, y: 50 } })
  const selected = () => one('.xterm-selection')?.innerHTML
  await expect.poll(selected).not.toBe('')
  const marked = selected()
  shells.get('shell-1')!.replay = lines(4000).slice(lines(40).length)
  await look()
  await expect.poll(rows).toBe(seen)
  await expect.poll(selected).toBe(marked)
})

it('a shell that stands elsewhere than the agent works says so', async () => {
  const { api, shells } = createShells()
  // Stands in the map before the pane asks for its list, and in another folder than the agent's
  // worktree.
  shells.set('old', { replay: 'ready $ ', running: true, place: '/work' })
  await showTerminal({ host: { terminal: api }, listing: { workspace: '/work/.ridavuz/worktrees/one' } })
  // Places are told by their last folder: `/work` is "work", the worktree is "one".
  await expect.element(page.getByText('This terminal is in work. The agent works in one.')).toBeVisible()
  await page.getByRole('button', { name: 'New terminal' }).click()
  await expect.element(page.getByText(/^This terminal is in/)).not.toBeInTheDocument()
})

it('a command from a message runs once, in a shell that listens', async () => {
  const { typed } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  handToTerminal('npm test')
  // Handed over right behind the first, it takes the place of that one: only this command is
  // typed, with the carriage return that runs it.
  handToTerminal('npm run dev')
  await expect.poll(() => typed).toEqual(['npm run dev\r'])
  // The second tab shows that the command got a shell of its own and left the one in use alone.
  expect(document.querySelectorAll('[data-terminal-tab]')).toHaveLength(2)
})

it('two stand beside each other; what is closed asks while it runs', async () => {
  const { shells, tell } = await showTerminal()
  await expect.poll(rows).toContain('ready $')
  await page.getByRole('button', { name: 'Show side by side' }).click()
  await expect.poll(() => document.querySelectorAll('.xterm')).toHaveLength(2)
  await expect.poll(() => document.activeElement?.closest('.xterm')).not.toBeNull()

  // An ended shell closes without a question. The first one still runs, so its closing has to be
  // confirmed below.
  tell({ id: 'shell-2', kind: 'exit', code: 0 })
  await expect.element(page.getByText('This terminal has ended.')).toBeVisible()
  await page.getByRole('button', { name: 'Close terminal: Terminal 2' }).click()
  await expect.poll(() => [...shells.keys()]).toEqual(['shell-1'])

  await page.getByRole('button', { name: 'Close terminal: Terminal 1' }).click()
  await page.getByRole('button', { name: 'End terminal' }).click()
  await expect.element(page.getByText('No terminals open')).toBeVisible()
  expect(shells.size).toBe(0)
})

it('shows what the agent runs, beside one’s own', async () => {
  const text = btoa('agent at work')
  const listed = {
    thread_id: '',
    workspace: '/work',
    instance: 'one',
    terminals: [{ terminal_id: 't', name: 'Agent', running: true, exit_code: null }],
  }
  // The text has 13 bytes, hence a `next_cursor` of 13; `data` carries them as base64.
  const output = { terminal_id: 't', offset: 0, next_cursor: 13, gap: false, encoding: 'base64', data: text }
  const answers = {
    'GET /v1/threads/{id}/terminals': listed,
    'GET /v1/threads/{id}/terminals/t/output': { ...output, running: true, exit_code: null },
    'POST /v1/threads/{id}/terminals/t/resize': { terminal_id: 't', rows: 1, cols: 1 },
  }
  const { id } = await showPanel({ answers })
  // The id is known only once the panel is up, so the listing is completed before the tab that
  // needs it is opened.
  listed.thread_id = id
  tab('terminal').click()
  await expect.poll(rows).toContain('agent at work')
})

it('closing gives the focus to the terminal that stays, and after the last one to the way to a new one', async () => {
  await showTerminal()
  await expect.poll(rows).toContain('ready $')
  await page.getByRole('button', { name: 'New terminal' }).click()
  await expect.poll(() => document.querySelectorAll('[data-terminal-tab]')).toHaveLength(2)
  // The first round closes the newer terminal and leaves Terminal 1; the second leaves none, so
  // the button is all that can take the focus.
  for (const next of ['Terminal: Terminal 1', 'New terminal']) {
    const at = { bubbles: true, cancelable: true, clientX: 300, clientY: 200 }
    one('.xterm')!.dispatchEvent(new MouseEvent('contextmenu', at))
    await page.getByRole('menuitem', { name: 'End' }).click()
    await page.getByRole('button', { name: 'End terminal' }).click()
    await expect.poll(() => document.activeElement?.getAttribute('aria-label')).toBe(next)
  }
})

it('a link says where it leads, whatever its text pretends, and opens as all others', async () => {
  const opened: string[] = []
  const { shells } = await showTerminal({ host: { openExternal: async (url: string) => void opened.push(url) } })
  await expect.poll(rows).toContain('ready $')
  // A hyperlink as terminals write it: the first sequence holds the address, then comes the text
  // that shows, and the sequence with an empty address ends it. Text and address name different
  // hosts on purpose.
  shells.get('shell-1')!.replay = '\u001b]8;;https://evil.example/\u0007good.example\u001b]8;;\u0007'
  tab('overview').click()
  await expect.poll(() => one('.xterm')).toBeNull()
  tab('terminal').click()
  await expect.poll(rows).toContain('good.example')
  const link = page.elementLocator(one('.xterm-screen')!)
  await link.hover({ position: { x: 30, y: 8 } })
  await expect.element(page.getByText('https://evil.example/')).toBeVisible()
  await link.click({ position: { x: 30, y: 8 } })
  await link.click({ position: { x: 30, y: 8 }, modifiers: ['Control'] })
  // Two clicks, one plain and one with Control, have opened a single address, and it is the one
  // from the sequence, not the one the text shows.
  expect(opened).toEqual(['https://evil.example/'])
})
