// Runs the tests: all, or those whose path contains a word given after "--" (npm test -- main/pages). What they need
// is installed and built first, and only what these need.
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildReady } from './setup/build.mjs'
import { packagesReady } from './setup/packages.mjs'
import { systemReady } from './setup/system.mjs'

const root = fileURLToPath(new URL('..', import.meta.url))

/** By the folder of a test: what must be there before it runs. */
const shell = ['browser', 'Xvfb', 'openbox', 'gnome-keyring-daemon', 'dbus-run-session']
/** On which the agent uses programs. */
const ownScreen = ['browser', 'Xvfb', 'openbox', 'dbus-run-session', 'windowWords']
const needs = {
  packages: [],
  main: [...shell, 'git', 'Xvnc', 'windowWords'],
  platform: [],
  scripts: ['browser'],
  engine: ['bwrap', 'git', ...ownScreen],
  bridge: ['browser'],
  renderer: ['browser'],
  desktop: [...shell, 'xdotool', 'wmctrl'],
  tests: ['build', ...shell, 'bwrap', 'git', 'wmctrl', 'windowWords', 'Xvnc'],
}

const given = process.argv.slice(2)
const files = Object.keys(needs)
  .filter((folder) => existsSync(root + folder))
  .flatMap((folder) =>
    readdirSync(`${root}${folder}`, { recursive: true })
      .map((name) => `${folder}/${name.replaceAll('\\', '/')}`)
      .filter((file) => /\.test\.tsx?$/.test(file)),
  )
const chosen = files.filter((file) => given.some((word) => file.includes(word)))
const wanted = new Set((chosen.length ? chosen : files).flatMap((file) => needs[file.split('/')[0]]))

await packagesReady()
const browser = await systemReady([...wanted].filter((thing) => thing !== 'build'))
if (wanted.has('build')) await buildReady()

// The person's own settings and screen are none of a test's business: whoever shows windows makes a display for them.
const environment = Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('RIDAVUZ_')))
delete environment.DISPLAY
delete environment.WAYLAND_DISPLAY
if (browser) environment.RIDAVUZ_BROWSER = browser

const failedFiles = join(mkdtempSync(join(tmpdir(), 'ridavuz-tests-')), 'failed')
process.on('exit', () => rmSync(dirname(failedFiles), { recursive: true, force: true }))
environment.FAILED_FILES = failedFiles

let running
const run = (...words) =>
  new Promise((done) => {
    running = spawn(process.execPath, [`${root}node_modules/vitest/vitest.mjs`, 'run', ...words], {
      cwd: root,
      stdio: 'inherit',
      env: environment,
    })
    running.once('exit', (code) => done(code ?? 1))
  })
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => {
    running.kill(signal)
    process.exitCode = 1
  })
}

let code = await run(...given)
const failed = existsSync(failedFiles) ? readFileSync(failedFiles, 'utf8').split('\n') : []
// Beside hundreds of others a file can fail for want of time. What is wrong fails alone as well.
if (code && process.exitCode === undefined && !given.length && failed.length && failed.length <= 6) {
  process.stdout.write(`\nOnce more, by themselves:\n${failed.join('\n')}\n`)
  code = await run(...failed, '--no-file-parallelism')
}
process.exitCode ||= code
