/*
 * Registers the link handler in a temporary home folder and reads the written desktop entry back,
 * to see that its command line yields the very words that went in. The starter is a fake that only
 * notes what it was asked, so the desktop's real settings stay as they are.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { registerLinks } from './links.ts'

test('the entry starts exactly this program, whatever its folder is called', async () => {
  const home = mkdtempSync(join(tmpdir(), 'ridavuz-links-'))
  // A space, a dollar, quotes, a percent sign, a backslash and backticks: each would change the
  // line if it stood there bare.
  const program = join(home, 'a $HOME "100%" \\ `x`.js')
  writeFileSync(program, '')
  const asked: string[] = []
  const start = async (name: string, words: string[]) => {
    asked.push([name, ...words].join(' '))
    return 'started' as const
  }
  const needs = {
    name: 'Ridavuz',
    environment: { HOME: home },
    clock: systemClock,
    start,
    command: ['/bin/node', program],
  }
  expect(await registerLinks({ ...needs, system: 'linux' })).toBe(true)
  expect(asked).toEqual(['xdg-mime default ridavuz-links.desktop x-scheme-handler/ridavuz'])

  const file = join(home, '.local/share/applications/ridavuz-links.desktop')
  const exec = /^Exec=(.*) %u$/m.exec(readFileSync(file, 'utf8'))![1]!
  // Read back as the desktop does: the value's own escapes, then the quotes as a shell has them, then the percent signs.
  const line = exec.replaceAll('\\\\', '\\')
  // The shell splits the line itself and prints one word per line. If a backslash were lost on the
  // way, `$HOME` would be replaced here.
  const words = execFileSync('sh', ['-c', `printf '%s\\n' ${line}`])
    .toString()
    .trim()
    .split('\n')
  expect(words.map((word) => word.replaceAll('%%', '%'))).toEqual(['/bin/node', program])

  expect(await registerLinks({ ...needs, system: 'darwin' })).toBe('unsupported')
  rmSync(home, { recursive: true })
})
