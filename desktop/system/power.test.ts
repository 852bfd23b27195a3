/*
 * Tests the power code on files and a script of its own, so the machine that runs the tests
 * doesn't matter. A temporary folder, new for each test, plays the system's list of power
 * supplies, and later the service manager's folder and a place on the PATH. Changes are found by
 * looking again on a timer, which a test clock drives, whereas the program that keeps the computer
 * awake is a real process and is waited for.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { createPower } from './power.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'power-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Writes one file for each field. Called again for the same supply it replaces just the fields
 * given, so the type written earlier remains.
 */
function supply(name: string, fields: Record<string, string>) {
  mkdirSync(join(folder, name), { recursive: true })
  for (const [field, value] of Object.entries(fields)) writeFileSync(join(folder, name, field), `${value}\n`)
}

const mains = (online: string) => ({ AC: { type: 'Mains', online } })
const battery = (status: string) => ({ BAT0: { type: 'Battery', status } })
// Only a battery that discharges while nothing supplies power from outside counts. Mains or USB
// with `online` 1 outweighs it, and a battery with the scope `Device`, like that of a mouse,
// doesn't feed the computer.
test.each([
  ['a desktop computer', {}, false],
  ['a laptop that is plugged in', { ...mains('1'), ...battery('Charging') }, false],
  ['a laptop that is not', { ...mains('0'), ...battery('Discharging') }, true],
  ['one that its full battery helps out', { ...mains('1'), ...battery('Discharging') }, false],
  ['one that charges over USB', { ...battery('Discharging'), usb: { type: 'USB', online: '1' } }, false],
  ['a desktop with a mouse', { mouse: { type: 'Battery', scope: 'Device', status: 'Discharging' } }, false],
] as [string, Record<string, Record<string, string>>, boolean][])('%s', (_what, supplies, onBattery) => {
  for (const [name, fields] of Object.entries(supplies)) supply(name, fields)
  expect(createPower({ system: 'linux', supplies: folder }).onBattery).toBe(onBattery)
})

test('a change is told while somebody listens, and nothing is read otherwise', async () => {
  const clock = createTestClock()
  for (const [name, fields] of Object.entries({ ...mains('1'), ...battery('Full') })) supply(name, fields)
  const power = createPower({ clock, system: 'linux', supplies: folder })
  const heard: boolean[] = []
  const off = power.onBatteryChange((on) => heard.push(on))
  // The clock stands still between these two writes, so no timed look falls on the state halfway.
  supply('AC', { online: '0' })
  supply('BAT0', { status: 'Discharging' })
  await clock.advance(30_000)
  supply('AC', { online: '1' })
  await clock.advance(10_000)
  // One word for each change: the state at the start isn't told, nor is the same state repeated
  // during the 30 seconds.
  expect(heard).toEqual([true, false])
  off()
  await clock.advance(10_000)
  // No timer is left once the last listener has gone.
  expect(clock.waiting).toBe(0)
  expect(createPower({ system: 'darwin' }).onBattery).toBe('unsupported')
  // A missing folder means that nothing can be known, unlike the empty one above, which means a
  // computer without a battery.
  expect(createPower({ system: 'linux', supplies: join(folder, 'none') }).onBattery).toBe('unsupported')
})

test('the computer is kept awake until it is let go', async () => {
  // Stands in for the real program: it notes its arguments, skips those that begin with two
  // dashes, runs the rest as a command and then removes the note. So `given` exists just as long
  // as the command runs.
  writeFileSync(
    join(folder, 'systemd-inhibit'),
    `#!/bin/sh\nprintf '%s|' "$@" > "${folder}/given"\nwhile [ "\${1#--}" != "$1" ]; do shift; done\n"$@"\nrm "${folder}/given"\n`,
  )
  chmodSync(join(folder, 'systemd-inhibit'), 0o755)
  // The folder comes first, so its script is found before an installed program of that name.
  const environment = { PATH: `${folder}:${process.env.PATH}` }
  const power = createPower({ system: 'linux', environment, manager: folder })
  const letGo = power.preventSuspension('An agent works')
  if (letGo === 'unsupported') throw new Error(letGo)
  const given = join(folder, 'given')
  await vi.waitFor(() => expect(readFileSync(given, 'utf8')).toContain('--why=An agent works|'))
  letGo()
  // Letting go a second time must do no harm.
  letGo()
  // The note goes only when the script gets past its command, so this shows that the command ended
  // and the script wasn't simply killed.
  await vi.waitFor(() => expect(existsSync(given)).toBe(false))

  expect(createPower({ system: 'linux', environment, manager: join(folder, 'none') }).preventSuspension('')).toBe(
    'unsupported',
  )
  // Here the manager's folder exists, but the program isn't on the PATH.
  expect(createPower({ system: 'linux', environment: { PATH: '/none' }, manager: folder }).preventSuspension('')).toBe(
    'unsupported',
  )
})
