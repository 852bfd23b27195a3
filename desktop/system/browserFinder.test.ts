/*
 * Runs the browser search against made-up systems, environments and disks, so each row gives the
 * same answer on whatever machine runs it. A row names the programs that exist and the one path
 * that must win, or null, which pins the order of the search as well as its reach.
 */
import { expect, test } from 'vitest'
import { findBrowser } from './browserFinder.ts'

/**
 * Without PATH the folder list comes out empty, so only the usual places are left to search.
 */
const none = {}
/**
 * `there` is the whole disk of a row: 'edgy' with PATH '/a:/b' is tried as '/a/edgy', which is
 * absent, then found as '/b/edgy'.
 */
const cases: [
  what: string,
  system: string,
  environment: Record<string, string>,
  there: string[],
  found: string | null,
][] = [
  ['the setting before all', 'linux', { RIDAVUZ_BROWSER: '/my/b', PATH: '/bin' }, ['/bin/chromium', '/my/b'], '/my/b'],
  ['a setting that names a command', 'linux', { RIDAVUZ_BROWSER: 'edgy', PATH: '/a:/b' }, ['/b/edgy'], '/b/edgy'],
  ['nothing in place of a wrong setting', 'linux', { RIDAVUZ_BROWSER: '/my/b', PATH: '/bin' }, ['/bin/chromium'], null],
  [
    'PATH before the usual places',
    'linux',
    { PATH: '/me' },
    ['/usr/bin/chromium', '/me/google-chrome'],
    '/me/google-chrome',
  ],
  ['never by a relative entry of PATH', 'linux', { PATH: '.:bin:' }, ['chromium', 'bin/chromium', './chromium'], null],
  ['a usual place', 'linux', none, ['/opt/google/chrome/chrome'], '/opt/google/chrome/chrome'],
  [
    'a snap only when there is no other',
    'linux',
    { PATH: '/snap/bin' },
    ['/snap/bin/chromium', '/usr/bin/brave'],
    '/usr/bin/brave',
  ],
  ['a snap when there is no other', 'linux', { PATH: '/snap/bin' }, ['/snap/bin/chromium'], '/snap/bin/chromium'],
  [
    "an application in the person's own folder",
    'darwin',
    { HOME: '/Users/me', PATH: '/usr/bin' },
    ['/Users/me/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
    '/Users/me/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  ],
  [
    'the one that Windows brings along',
    'win32',
    { Path: 'C:\\Windows', 'ProgramFiles(x86)': 'C:\\Program Files (x86)' },
    ['C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'],
    'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
  ],
  ['none', 'linux', { PATH: '/usr/bin' }, [], null],
]

test.each(cases)('finds %s', (_what, system, environment, there, found) => {
  // Leaving out `environment` or `exists` would bring in the real `process.env` or disk.
  expect(findBrowser({ system, environment, exists: (path) => there.includes(path) })).toBe(found)
})
