// Starts the application; what it needs is installed and built first.
import { spawn } from 'node:child_process'
import { mkdirSync, rmSync, statSync } from 'node:fs'
import { constants } from 'node:os'
import { fileURLToPath } from 'node:url'
import { buildReady } from './setup/build.mjs'
import { virtualDisplay } from './setup/display.mjs'
import { hostMemory } from './setup/host.mjs'
import { packagesReady } from './setup/packages.mjs'
import { platformReady } from './setup/platform.mjs'
import { hasDisplay, systemReady } from './setup/system.mjs'

/**
 * Ends with a slash, so paths below are appended without one.
 */
const root = fileURLToPath(new URL('..', import.meta.url))
/**
 * Decided once: without a display, Xvfb and openbox are needed too, and a virtual display is made
 * below.
 */
const seen = hasDisplay()
await packagesReady()
await systemReady(['browser', 'bwrap', ...(seen ? [] : ['Xvfb', 'openbox'])])
await buildReady()

/**
 * Later entries win: the person's variables override those of `hostMemory`, and what platformReady
 * answers overrides both.
 */
const environment = {
  ...hostMemory,
  ...process.env,
  RIDAVUZ_ENGINE_BIN: process.env.RIDAVUZ_ENGINE_BIN || `${root}dist/host/ridavuz`,
  RIDAVUZ_CU_RUNTIME_DIR: process.env.RIDAVUZ_CU_RUNTIME_DIR || `${root}dist/host/computer-use`,
  RIDAVUZ_MARKETPLACE_DIR: process.env.RIDAVUZ_MARKETPLACE_DIR || `${root}marketplace`,
  ...(await platformReady()),
}
if (!seen) {
  const picture = `${root}.build/first-window.png`
  mkdirSync(`${root}.build`, { recursive: true })
  // A picture left by an earlier start would be announced at once as the new one.
  rmSync(picture, { force: true })
  const display = await virtualDisplay()
  Object.assign(environment, { DISPLAY: display.name, RIDAVUZ_PICTURE: picture })
  console.log(`There is no display here. Ridavuz runs on a virtual one (${display.name}).`)
  const look = setInterval(() => {
    // An empty file counts as not there yet; the next look comes 200 ms later.
    if (!statSync(picture, { throwIfNoEntry: false })?.size) return
    clearInterval(look)
    console.log(`A picture of its first window: ${picture}`)
  }, 200)
  // The wait for a picture must not keep this process alive by itself.
  look.unref()
}

const host = spawn(process.execPath, [`${root}dist/host/main.js`, ...process.argv.slice(2)], {
  stdio: 'inherit',
  env: environment,
})
// A host that died of a signal has no code, so it gets the shell's number for it: SIGTERM is 15
// and gives 143.
host.once('exit', (code, signal) => process.exit(code ?? 128 + constants.signals[signal]))

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => {
    // Ctrl+C in a terminal reaches the host without our help; told twice, it would hurry.
    if (signal !== 'SIGINT' || !process.stdin.isTTY) host.kill(signal)
  })
}
// npm starts us through a shell that dies of a signal and passes nothing on.
const parent = process.ppid
// When the shell dies, this process gets another parent. It then sends itself SIGTERM, which the
// handler above passes on to the host.
if (process.env.npm_lifecycle_event) {
  setInterval(() => process.ppid !== parent && process.kill(process.pid, 'SIGTERM'), 500).unref()
}
