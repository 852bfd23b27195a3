/** The real application, started as a person's is, and used through the browser's debugging port. */
import { spawn, spawnSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Browser, chromium, type Page } from 'playwright'
import type { EngineRecord } from '#main/engine/records.ts'
import { virtualDisplay } from '../../scripts/setup/display.mjs'
import { hostMemory } from '../../scripts/setup/host.mjs'
import { engineAt, engineProgram } from './engine.ts'
import type { OwnNetwork } from './network.ts'
import type { Place } from './place.ts'
import { commandOf, isRunning, until } from './processes.ts'

export const hostProgram = fileURLToPath(new URL('../../dist/host/main.js', import.meta.url))

export type Application = Awaited<ReturnType<typeof startApplication>>

/**
 * Starts it in a place and waits for its first window. A display of its own (unless one is given) keeps other
 * applications from covering its windows: the browser draws nothing in a covered one. It is told to open the
 * place's folder, unless it is given other `words`.
 */
export async function startApplication(
  place: Place,
  options: { display?: string; environment?: Record<string, string>; words?: string[]; network?: OwnNetwork } = {},
) {
  const display = options.display ? null : await virtualDisplay()
  const DISPLAY = options.display ?? display!.name
  const [file, ...words] = [...(options.network?.enter ?? []), process.execPath, hostProgram]
  const host = spawn(file!, [...words, ...(options.words ?? [place.folder])], {
    cwd: place.folder,
    env: {
      ...hostMemory,
      ...place.environment,
      DISPLAY,
      RIDAVUZ_ENGINE_BIN: engineProgram,
      RIDAVUZ_CU_RUNTIME_DIR: fileURLToPath(new URL('../../dist/host/computer-use', import.meta.url)),
      RIDAVUZ_DEBUG_PORT: '0',
      ...options.environment,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
    ...place.user,
  })
  let output = ''
  for (const stream of [host.stdout, host.stderr]) stream.setEncoding('utf8').on('data', (text) => (output += text))
  const exit = new Promise<number | NodeJS.Signals | null>((ended) =>
    host.once('close', (code, signal) => {
      display?.end()
      ended(code ?? signal)
    }),
  )

  const address = await until('the host tells its debugging port', () => {
    if (host.exitCode !== null || host.signalCode) throw new Error(`The host ended while starting:\n${output}`)
    return /^Debugging: (http:\S+)$/m.exec(output)?.[1]
  }).catch((error) => {
    host.kill('SIGKILL')
    throw new Error(`${error.message}\n${output}`)
  })
  const browser: Browser = await chromium.connectOverCDP((await options.network?.reach(address)) ?? address)
  const context = browser.contexts()[0]!
  const pages = () => context.pages().filter((page) => page.url().startsWith('https://ridavuz.invalid/'))
  const page: Page = await until('the first window', () => pages()[0])

  return {
    page,
    pages,
    context,
    place,
    pid: host.pid!,
    /** The code or signal with which the host ends. */
    exit,
    output: () => output,
    browserPid: () =>
      until('the browser', () =>
        place.processes().find((pid) => {
          const command = commandOf(pid)
          return command.includes(' --remote-debugging-pipe') && !command.includes(' --type=')
        }),
      ),
    /** The Engine that this host looks after, by the note that it keeps of it. */
    engine: () =>
      until('the Engine', () => {
        const records = engineRecords(place).map(({ record }) => record)
        const record = records.find(({ owner, pid }) => owner === host.pid && isRunning(pid))
        return record && { ...engineAt(record.endpoint, record.token), pid: record.pid }
      }),
    /** The window in which the host asks something, or lets a folder be chosen. */
    dialog: (kind: 'message' | 'chooser') =>
      until(`a ${kind}`, () => context.pages().find((page) => page.url().includes(`/${kind}.html`))),
    /** Asks for one more window by its key, in one that is there. */
    async openWindow(from: Page) {
      const before = pages()
      await from.keyboard.press('Control+Shift+N')
      return until('one more window', () => pages().find((page) => !before.includes(page)))
    },
    /** Asks a window to close, as the button of its frame does. The window manager knows it by its title only. */
    async closeWindow(page: Page) {
      // The host hears of a close by the page's question before it goes; Playwright would answer in its place.
      page.on('dialog', () => {})
      const title = `Closing ${randomUUID()}`
      await until('the window manager has asked', async () => {
        await page.evaluate((title) => void (document.title = title), title)
        return spawnSync('wmctrl', ['-c', title], { env: { ...process.env, DISPLAY } }).status === 0
      })
    },
    /** Starts it once more, as a link does, and answers the code with which that start ends: it hands over its words. */
    startAgain(...words: string[]) {
      const again = spawn(process.execPath, [hostProgram, ...words], {
        ...{ cwd: place.root, env: place.environment, stdio: 'ignore' },
        ...place.user,
      })
      return new Promise<number | null>((ended) => again.once('exit', ended))
    },
    /** Ends it as the system would when the person logs out, and answers its exit code. */
    async quit() {
      await browser.close()
      host.kill('SIGTERM')
      return exit
    },
  }
}

/** The notes that hosts keep of their Engines. */
export function engineRecords(place: Place): { path: string; record: EngineRecord }[] {
  const folder = join(place.userData, 'engines')
  try {
    return readdirSync(folder)
      .filter((name) => /^engine-[0-9a-f]+\.json$/.test(name))
      .map((name) => join(folder, name))
      .map((path) => ({ path, record: JSON.parse(readFileSync(path, 'utf8')) }))
  } catch {
    return []
  }
}
