/** A real shell for tests: on a display of its own, with pages that the test writes. */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
// biome-ignore lint/style/noRestrictedImports: the set-up scripts are no part of the program.
import { virtualDisplay } from '../../scripts/setup/display.mjs'
// biome-ignore lint/style/noRestrictedImports: the set-up scripts are no part of the program.
import { buildShell } from '../../scripts/setup/shell.mjs'
import type { PageAnswer, Shell, ShellWindow, WindowOptions } from '#desktop/shell.ts'
import { type ChromiumShellOptions, createChromiumShell } from './shell.ts'

export interface TestShell {
  readonly shell: Shell
  readonly folder: string
  readonly display: { name: string; end(): void }
  /** What the shell wrote to the log. */
  readonly log: string[]
  /** How the process would have ended. */
  readonly ending: { code: number | null }
  /** Opens a window on `/` or another path and waits until it has loaded and painted. */
  open(options?: Partial<WindowOptions>): Promise<ShellWindow>
  end(): Promise<void>
}

/** The bridge of the test pages: the port itself, as the global `port`. */
const bridgeScript = `var bridge = { install(port) { Object.defineProperty(globalThis, 'port', { value: port }) } }`

let built: Promise<string> | null = null

/** Once for all tests of a file; what processes that have ended left behind goes. */
async function buildOnce(): Promise<string> {
  const name = 'ridavuz-shell-files-'
  for (const old of readdirSync(tmpdir()).filter((found) => found.startsWith(name))) {
    try {
      process.kill(Number(old.slice(name.length)), 0)
    } catch {
      rmSync(join(tmpdir(), old), { recursive: true, force: true })
    }
  }
  const folder = join(tmpdir(), `${name}${process.pid}`)
  await buildShell(folder)
  return folder
}

/**
 * `pages`: by path, the HTML of a document or a whole answer. Everything else is 404.
 */
export async function startTestShell(
  pages: Record<string, string | PageAnswer>,
  options: Partial<ChromiumShellOptions> = {},
): Promise<TestShell> {
  const folder = mkdtempSync(join(tmpdir(), 'ridavuz-shell-'))
  built ??= buildOnce()
  const [display, files] = await Promise.all([virtualDisplay(), built])
  const log: string[] = []
  const ending = { code: null as number | null }
  const shell = createChromiumShell({
    dataFolder: folder,
    browser: process.env.RIDAVUZ_BROWSER ?? '/usr/bin/chromium',
    bridgeScript,
    files,
    log: (line) => void log.push(line),
    environment: { ...process.env, DISPLAY: display.name, WAYLAND_DISPLAY: undefined },
    end: (code) => {
      ending.code = code
    },
    ...options,
  })
  shell.scheme.serve(({ url }) => {
    const page = pages[new URL(url).pathname]
    if (typeof page !== 'string') return page ?? { status: 404 }
    return { status: 200, headers: { 'content-type': 'text/html; charset=utf-8' }, body: page }
  })
  return {
    shell,
    folder,
    display,
    log,
    ending,
    async open(given = {}) {
      let there: Promise<unknown> = Promise.resolve()
      const window = await shell.windows.open({
        url: 'app://ridavuz/',
        title: 'Ridavuz',
        bounds: { x: 80, y: 40, width: 900, height: 600 },
        background: '#102030',
        ...given,
        prepare(window) {
          there = Promise.all([
            new Promise<void>((done) => void window.onPainted(done)),
            new Promise<void>((done) => void window.page.onLoaded(done)),
          ])
          given.prepare?.(window)
        },
      })
      await there
      return window
    },
    async end() {
      await shell.app.exit(0)
      display.end()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
