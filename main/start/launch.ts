/**
 * Looks whether the host may run, and starts the browser. Then `run.ts` takes over. Whatever this file imports is loaded
 * before that, and the person waits for it.
 */
import { mkdirSync, readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { systemClock as clock } from '#core/clock.ts'
import { createChromiumShell } from '#desktop/chromium/shell.ts'
import { findBrowser } from '#desktop/system/browserFinder.ts'
import { createProcesses } from '#main/run/processes.ts'
import type { Environment } from '#main/run/run.ts'
import { createHostTexts } from '#main/texts/texts.ts'
import { acquireSingleInstance } from './instance.ts'
import { processStartTime } from './lock.ts'
import { pictureFirstWindow } from './picture.ts'
import { createStartupDialog } from './question.ts'
import { refuseWithoutSandbox, runsWithoutSandbox } from './sandbox.ts'
import { debugPort, type ThisBuild } from './settings.ts'
import { startSwitches } from './switches.ts'
import { createTellOfDisk } from './unwritable.ts'

interface Beginning {
  /** The folder of the host's script. */
  here: string
  environment: Environment
  build: ThisBuild
  userData: string
  /** The one file that it runs from, if there is one. */
  program: string | null
  /** Nobody is to wait for a window of this start: another one has the folder. */
  callOff(): void
}

export async function launch({ here, environment, build, userData, program, callOff }: Beginning) {
  const words = process.argv.slice(2)

  try {
    mkdirSync(userData, { recursive: true, mode: 0o700 })
  } catch {
    // The shell finds out why.
  }

  const browser = findBrowser()
  if (!browser) {
    console.error('Ridavuz needs a browser of the Chromium family. Install one, or name it in RIDAVUZ_BROWSER.')
    process.exit(1)
  }

  const shellOptions = {
    dataFolder: userData,
    browser,
    bridgeScript: readFileSync(join(here, 'bridge.js'), 'utf8'),
    files: join(here, 'shell'),
    name: build.name,
    version: build.version,
    ...(program !== null && { command: [program] }),
    arguments: words,
    // What a system lacks is worth a note; all else that the shell tells is a failure.
    log: (line: string) => console[line.includes(': this system has no ') ? 'info' : 'error'](`[ridavuz] ${line}`),
    debugPort: build.packaged ? null : debugPort(environment),
  }
  const shell = createChromiumShell(shellOptions)
  const showStartupDialog = createStartupDialog((dataFolder) =>
    createChromiumShell({ ...shellOptions, dataFolder, end: () => {} }),
  )
  const languages = () => shell.app.languages
  const texts = createHostTexts({ userData, localeFolder: join(here, 'locales'), languages })
  const processes = createProcesses({ clock })

  if (runsWithoutSandbox(words, process.getuid?.() === 0, build)) {
    await refuseWithoutSandbox({ build, texts, showStartupDialog, end: process.exit })
  }
  const instance = {
    shell,
    clock,
    userData,
    processes,
    texts,
    hostname: hostname(),
    processStartTime,
    showStartupDialog,
  }
  const tellOfDisk = createTellOfDisk(instance)
  const mayRun = await acquireSingleInstance(instance).catch(async (error) => {
    const started = await shell.app.start(startSwitches())
    console.error(started.kind === 'failed' ? started.message : error)
    if (started.kind === 'failed') await tellOfDisk(started)
    await shell.app.exit(1)
    return false
  })
  if (!mayRun) {
    callOff()
    process.exit(0)
  }

  // The browser needs half a second to come up, and the services are loaded meanwhile. `runStartup` asks again, and learns
  // how the start went.
  shell.app.start(startSwitches()).catch(() => {})
  // The first question for them takes 20 ms, which cost nothing now.
  languages()

  const picture = build.packaged ? undefined : environment.RIDAVUZ_PICTURE
  if (picture) pictureFirstWindow(shell, picture)

  const { runHost } = await import('./run.ts')
  await runHost({ shell, tellOfDisk, userData, build, texts, processes, words, pageFolder: join(here, 'renderer') })
}
