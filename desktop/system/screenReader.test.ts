/*
 * Runs the watcher against a shell script that plays `gdbus` from the front of PATH, so the result
 * depends on no real session bus. Two files carry the signals: the test writes `begun` to make the
 * script report a change, and the script writes `ended` once it is stopped.
 */
import { chmodSync, existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createScreenReader } from './screenReader.ts'

test.runIf(process.platform === 'linux')(
  'hears a screen reader begin and end, and leaves no listener behind',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'reader-'))
    onTestFinished(() => rmSync(folder, { recursive: true }))
    // Says what the bus would, in its own words.
    const news =
      "/org/a11y/bus: org.freedesktop.DBus.Properties.PropertiesChanged ('org.a11y.Status', {'%s': <%s>}, @as [])"
    // The sleeps are short because a shell runs its trap only after the command in front has
    // ended.
    const program = `#!/bin/sh
[ "$1" = call ] && { echo "(<false>,)"; exit; }
trap 'echo > ${folder}/ended; exit' TERM
while [ ! -e ${folder}/begun ]; do sleep 0.05; done
printf "${news}\\n" IsEnabled false ScreenReaderEnabled true
while :; do sleep 0.05; done
`
    writeFileSync(join(folder, 'gdbus'), program)
    chmodSync(join(folder, 'gdbus'), 0o755)
    // The address only has to be there for the watcher to start; the script never connects to it.
    const environment = { PATH: `${folder}:${process.env['PATH']}`, DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' }

    const reader = createScreenReader(environment)
    const heard: boolean[] = []
    reader.onChange((runs) => heard.push(runs))
    const stop = reader.watch()
    expect(reader.now()).toBeNull()
    await expect.poll(reader.now).toBe(false)
    writeFileSync(join(folder, 'begun'), '')
    await expect.poll(() => heard).toEqual([false, true])
    stop()
    await expect.poll(() => existsSync(join(folder, 'ended'))).toBe(true)
  },
)
