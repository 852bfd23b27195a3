/**
 * Where the host begins: what it is, and where its files lie. A new version may fail at any line from here on, so somebody
 * looks after it before the rest is even loaded.
 */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { tryOut } from '#desktop/chromium/relaunch.ts'
import { wayBackFrom } from '#main/updates/wayBack.ts'
import { settleEnvironment } from './profile.ts'
import { readBuild, runningProgram, userDataFolder } from './settings.ts'

// Who started us may stop reading what we say. That is no failure.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

const here = fileURLToPath(new URL('.', import.meta.url))
const environment = process.env
const build = readBuild(here, process.platform, environment)
settleEnvironment(build, environment, console.warn)
const userData = resolve(userDataFolder(environment))
const program = runningProgram(build, environment)

const wayBack = program === null ? null : wayBackFrom(program)
// Whoever has put it in place does it too, but a computer that was switched off since doesn't know of that any more.
const watcher =
  wayBack && existsSync(wayBack.old)
    ? tryOut({ how: 'watch', pid: process.pid, command: [program!], wayBack, dataFolder: userData })
    : null

/** This start leaves because another runs, maybe still the old version. That says nothing about the new one. */
function callOff() {
  try {
    if (watcher?.pid) process.kill(-watcher.pid)
  } catch {
    // The other has shown its window, so nobody looks any more.
  }
}

const { launch } = await import('./launch.ts')
await launch({ here, environment, build, userData, program, callOff })
