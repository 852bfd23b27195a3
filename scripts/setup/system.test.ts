/*
 * Runs systemReady in a Node process of its own, whose PATH is one temporary folder, so that a
 * shell script posing as apt-get decides what can be found and installed. The helper fills that
 * folder, waits for the process to end, and answers its exit code, its error output and the
 * arguments the script wrote down. The tests compare these for root, for other users and for a
 * wrong browser setting.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

const setup = new URL('./system.mjs', import.meta.url).href
const root = process.getuid?.() === 0

/** An installer that "installs" into the folder it stands in; once, somebody else holds its lists. */
const apt = `#!/bin/sh
here=\${0%/*}
echo "$@" >> $here/asked
case "$*" in
  *update*) [ -e $here/free ] || { : > $here/free; echo "E: Could not get lock /var/lib/apt/lists/lock" >&2; exit 100; } ;;
  *install*) for program in Xvfb openbox bwrap gnome-keyring-daemon dbus-run-session; do /bin/cp $0 $here/$program; done ;;
esac
`

function setUp({ there = [] as string[], user = root, settings = {} }) {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-setup-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  // mkdtemp makes a folder that only its owner may enter, and the program may run as another user.
  chmodSync(folder, 0o755)
  for (const name of ['apt-get', ...there]) writeFileSync(join(folder, name), apt, { mode: 0o755 })
  const wanted = ['browser', 'Xvfb', 'openbox', 'bwrap', 'gnome-keyring-daemon', 'dbus-run-session']
  const script = `import(${JSON.stringify(setup)}).then((it) => it.systemReady(${JSON.stringify(wanted)}))`
  // Node itself passes for the browser, since its path is there. Only root can switch to the
  // unprivileged user 65534; for anybody else `user: false` changes nothing.
  const { status, stderr } = spawnSync(process.execPath, ['-e', script], {
    encoding: 'utf8',
    env: { PATH: folder, RIDAVUZ_BROWSER: process.execPath, ...settings },
    ...(root && !user ? { uid: 65534, gid: 65534 } : {}),
  })
  // Stays empty when the installer was never called, for then there is no such file.
  let asked = ''
  try {
    asked = readFileSync(join(folder, 'asked'), 'utf8')
  } catch {}
  return { status, said: stderr, asked }
}

test.runIf(root)('root gets exactly what is missing, after others have finished installing', () => {
  const { status, asked } = setUp({ there: ['openbox'] })
  expect(status).toBe(0)
  // The first update fails on the lock and leaves `free` behind, so the second succeeds.
  expect(asked.match(/update/g)).toHaveLength(2)
  expect(asked).toMatch(/--no-install-recommends -o DPkg::Lock::Timeout=300 xvfb bubblewrap gnome-keyring dbus$/m)
})

test('anybody else is told the command, and goes on when only the sandbox is missing', () => {
  const without = setUp({ user: false })
  expect(without.said).toContain(
    'sudo apt-get install --no-install-recommends xvfb openbox bubblewrap gnome-keyring dbus\n',
  )
  // Xvfb is missing, which ends the start with 1; bwrap alone, below, only brings a message.
  expect(without).toMatchObject({ status: 1, asked: '' })
  const there = ['Xvfb', 'openbox', 'gnome-keyring-daemon', 'dbus-run-session']
  const almost = setUp({ user: false, there })
  expect(almost.said).toContain('sudo apt-get install --no-install-recommends bubblewrap\n')
  expect(almost.status).toBe(0)
})

test('a browser setting that leads nowhere ends the start and installs none', () => {
  const there = ['Xvfb', 'openbox', 'bwrap', 'gnome-keyring-daemon', 'dbus-run-session']
  const { status, said, asked } = setUp({ there, settings: { RIDAVUZ_BROWSER: '/gone' } })
  expect({ status, asked }).toEqual({ status: 1, asked: '' })
  expect(said).toContain('RIDAVUZ_BROWSER is "/gone"')
})
