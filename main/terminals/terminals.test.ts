/** Real shells, in a window on a shell in memory. */
import { EventEmitter } from 'node:events'
import { mkdirSync, realpathSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { TerminalEvent } from '#core/records/terminals.ts'
import { createFakeShell } from '#desktop/fake/fakeShell.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import type { WindowContext } from '#main/windows/context.ts'
import { createTerminals } from './terminals.ts'

const size = { cols: 80, rows: 24 }
const ends: (() => Promise<void>)[] = []
afterEach(async () => {
  // splice empties the list as it hands it over, so no test's terminals are stopped again after
  // the next test.
  for (const end of ends.splice(0)) await end()
})

async function start() {
  // The temporary folder may itself lie behind a link. Its real path is needed, since the tests
  // compare it with what the shell prints.
  const root = realpathSync(temporaryFolder())
  for (const name of ['here', 'there', 'copy']) mkdirSync(join(root, name))
  symlinkSync(join(root, 'here'), join(root, 'link'))
  const output = new Map<string, string>()
  const exits: string[] = []
  const shell = createFakeShell({
    // Stands in for the page: it gathers output by terminal id and takes an event of any other
    // kind for an exit.
    script: (page) =>
      page.listen('vl:terminal-event', (heard) => {
        const event = heard as TerminalEvent
        if (event.kind === 'data') output.set(event.id, (output.get(event.id) ?? '') + event.data)
        else exits.push(event.id)
      }),
  })
  const terminals = createTerminals({
    clock: systemClock,
    uuid: () => crypto.randomUUID(),
    environment: { PATH: process.env.PATH, HOME: root, SHELL: '/bin/bash', PS1: '$ ' },
    home: root,
    system: process.platform,
    process: new EventEmitter(),
    replay: false,
    history: { canonicalFolder: (path) => realpathSync(path) },
    // 'copy' is the only worktree, so 'there' exists but is no place for a terminal.
    worktreesOf: async () => [join(root, 'copy')],
    logError: (_, error) => {
      throw error
    },
  })
  ends.push(terminals.stopAllTerminals)
  // Only the fields these tests need are filled in. Tests assign to folder later to move the
  // window elsewhere.
  const window = { window: await shell.openWindow(), folder: join(root, 'here'), engine: null } as WindowContext
  const { handlers } = terminals
  // The default for expected is read at each call, so it follows a window that has moved.
  const open = (place: string | null = null, expected = window.folder) =>
    handlers['vl:terminal-open'](window, size, place, expected)

  return {
    ...{ root, window, terminals, handlers, open, exits, shell },
    // Attaches as well, since a terminal sends its output only to an attached page.
    async openShell(place?: string) {
      const opened = await open(place)
      if (opened.kind !== 'open') throw new Error(opened.kind)
      handlers['vl:terminal-attach'](window, opened.id)
      return opened.id
    },
    type: (id: string, text: string) => handlers['vl:terminal-write'](window, id, text),
    shows: (id: string, text: string) => vi.waitFor(() => expect(output.get(id)).toContain(text)),
    busy: (is: boolean) => vi.waitFor(() => expect(terminals.runningPrograms(window).length > 0).toBe(is)),
  }
}

test('a shell stands where it should: in the folder or a worktree, and nowhere else', async () => {
  const { root, openShell, type, shows, open } = await start()
  for (const [place, real] of [
    ['link', 'here'],
    ['copy', 'copy'],
  ] as const) {
    // The link leads to 'here', and the shell must report that real path rather than the link's.
    const id = await openShell(join(root, place))
    type(id, 'echo "at $PWD."\r')
    await shows(id, `at ${join(root, real)}.`)
  }
  expect(await open(join(root, 'there'))).toEqual({ kind: 'target' })
  // The page expects another folder than the window has, so even the default place is refused.
  expect(await open(null, join(root, 'there'))).toEqual({ kind: 'target' })
})

test('a window that looks into another folder keeps what runs, and ends idle shells', async () => {
  const { root, window, terminals, handlers, openShell, type, shows, busy, exits } = await start()
  // The two are awaited in turn, so server gets serial 1, which the list below relies on.
  const [server, idle] = [await openShell(), await openShell()]
  // What a shell runs while it begins counts as well, and may not even have begun.
  type(idle, 'echo "wait"ing\r')
  // The terminal echoes what is typed, quotes included. The joined word 'waiting' can therefore
  // only come from the command having run.
  await shows(idle, 'waiting')
  await busy(false)
  type(server, 'echo up; sleep 60\r')
  // In the echoed command a semicolon follows 'up', so the line break tells the output apart from
  // it.
  await shows(server, 'up\r\n')
  await busy(true)

  window.folder = join(root, 'there')
  terminals.closeOtherFolderTerminals(window)
  // The server still runs, but while the window is in another folder it is neither listed nor open
  // to writing.
  expect(handlers['vl:terminal-list'](window)).toEqual([])
  expect(handlers['vl:terminal-write'](window, server, 'x')).toBe(false)

  window.folder = join(root, 'here')
  await vi.waitFor(() => expect(exits).toEqual([idle]))
  expect(handlers['vl:terminal-list'](window)).toEqual([{ id: server, serial: 1, place: window.folder, running: true }])
  expect(handlers['vl:terminal-attach'](window, server)?.replay).toContain('up')
  // Ctrl+C, which ends the sleep and leaves the shell idle.
  type(server, '\u0003')
  await busy(false)
})

test('a server in the background is a running program, though its shell waits for commands', async () => {
  const { terminals, window, openShell, type, shows, busy } = await start()
  const id = await openShell()
  // Waits until the shell's own start is over, so that what is found later is the sleep.
  await busy(false)
  type(id, 'sleep 60 >/dev/null & echo "st"arted\r')
  await shows(id, 'started')
  await busy(true)
  window.folder = null
  terminals.closeOtherFolderTerminals(window)
  // The window has no folder any more, and its background program must still be reported.
  expect(terminals.runningPrograms(null)).toEqual(['sleep'])
})

test.each([
  ['began in it', '', ''],
  ['went into it', 'cd ../copy; ', ''],
  ['runs it from there', '(cd ../copy; ', ')'],
])('a folder is busy while a program runs in a terminal that %s', async (_, before, after) => {
  const { root, handlers, window, openShell, type, shows } = await start()
  const isBusy = (name: string) => handlers['vl:terminal-busy'](window, join(root, name))
  // Only the first row begins in 'copy'. The others begin in 'here' and reach it through cd.
  const id = await openShell(join(root, before ? 'here' : 'copy'))
  await vi.waitFor(async () => expect(await isBusy('copy')).toBe(false))
  // In the last row the cd happens in a subshell. The terminal's own shell stays in 'here', and
  // only what it runs stands in 'copy'.
  type(id, `${before}echo "st"arted; sleep 60${after}\r`)
  await shows(id, 'started')
  await vi.waitFor(async () => expect(await isBusy('copy')).toBe(true))
  expect(await isBusy('there')).toBe(false)
  // Also from a window that has gone elsewhere.
  window.folder = null
  expect(await isBusy('copy')).toBe(true)
})

test('a page that is loaded anew holds nothing up, nor does one that shows another tab', async () => {
  const { window, handlers, openShell, type, shell } = await start()
  const id = await openShell()
  // Nobody confirms any of it.
  type(id, 'seq 400000; echo "the"end\r')
  // Gives the output time to run past what may go unconfirmed, so that the program is held.
  await new Promise((done) => setTimeout(done, 500))
  void window.window.page.reload()
  // The shell in memory has a clock of its own, which moves only when told; the terminals run on
  // the real one.
  await shell.clock.advance(1000)
  await vi.waitFor(() => {
    const { replay, trimmed } = handlers['vl:terminal-attach'](window, id)!
    // Each round lets go at once. A page left attached without confirming anything would hold the
    // program up again, and 'theend' might never come.
    handlers['vl:terminal-detach'](window, id)
    // The numbers up to 400,000 come to over two million characters, far more than is kept, so the
    // replay must be trimmed.
    expect([replay.includes('theend'), trimmed]).toEqual([true, true])
  })
})

test('a window has eight, and an ended one counts until it is closed', async () => {
  const { window, handlers, open, openShell, type, exits } = await start()
  const first = await openShell()
  // Seven more, which makes eight with the first.
  for (let n = 2; n <= 8; n++) await open()
  type(first, 'exit 3\r')
  await vi.waitFor(() => expect(exits).toEqual([first]))
  expect(await open()).toEqual({ kind: 'limit' })
  handlers['vl:terminal-close'](window, first)
  // Closing frees a place but not the number: the new terminal is the ninth, not another first.
  expect(await open()).toMatchObject({ kind: 'open', serial: 9 })
})

test('what doesn’t hear that its terminal was closed is killed, and the end of all waits for that', async () => {
  const { terminals, openShell, type, shows, exits } = await start()
  const id = await openShell()
  // exec puts a program that ignores the hangup signal in the shell's place, so closing the
  // terminal alone doesn't end it. The quotes inside 'deaf' keep the echoed command from matching.
  type(id, 'exec sh -c \'trap "" HUP; echo de""af; while :; do sleep 1; done\'\r')
  await shows(id, 'deaf')
  const began = Date.now()
  await terminals.stopAllTerminals()
  // The exit has been heard by the time the promise resolves, so the stop waits for the kill as
  // well.
  expect(exits).toEqual([id])
  // The program gets about two seconds to end by itself; a shorter time would mean it was killed
  // at once.
  expect(Date.now() - began).toBeGreaterThan(1900)
})
