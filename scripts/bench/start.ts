/** How long a person waits for the first picture, beside what the browser alone needs to draw an empty window. */
import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright'
import { engineProgram } from '#tests/helpers/engine.ts'
import { makePlace, type Place } from '#tests/helpers/place.ts'
import { until } from '#tests/helpers/processes.ts'
import { type Figure, median } from './figure.ts'

const host = fileURLToPath(new URL('../../dist/host/main.js', import.meta.url))

export async function measureStart(display: string, rounds = 7): Promise<Figure[]> {
  const [application, bare] = [makePlace(), makePlace()]
  const page = join(bare.root, 'empty.html')
  writeFileSync(page, '<!doctype html><title>Empty</title><body style="background:#123">.')
  const ours: number[] = []
  const ready: number[] = []
  const browsers: number[] = []
  try {
    // In turn, so that whatever else this computer does slows both. The first start makes the profiles.
    for (let round = 0; round <= rounds; round++) {
      const alone = await timeToPaint(bare, display, process.env['RIDAVUZ_BROWSER']!, [
        `--app=file://${page}`,
        `--user-data-dir=${bare.userData}`,
        '--remote-debugging-port=0',
        '--no-first-run',
        '--no-default-browser-check',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ])
      const whole = await timeToStart(application, display)
      if (round === 0) continue
      browsers.push(alone.painted)
      ours.push(whole.painted)
      ready.push(whole.marked)
    }
  } finally {
    await Promise.all([application.clear(), bare.clear()])
  }
  return [
    { what: 'the browser alone paints an empty window after', value: median(browsers), most: null, unit: 'ms' },
    { what: 'the application paints its first page after', value: median(ours), most: null, unit: 'ms' },
    { what: 'that is, times the browser alone', value: median(ours) / median(browsers), most: 1.7, unit: '×' },
    { what: 'its composer takes keys after', value: median(ready), most: null, unit: 'ms' },
    { what: 'that is, times the browser alone', value: median(ready) / median(browsers), most: 2.5, unit: '×' },
  ]
}

/** Milliseconds until the application shows its first picture, and until its composer takes keys. */
export const timeToStart = (place: Place, display: string) =>
  timeToPaint(place, display, process.execPath, [host, place.folder], 'composer-takes-keys')

/** Milliseconds from the start of a program to the first picture of its page, and to a mark, as the browser noted them. */
async function timeToPaint(place: Place, display: string, program: string, given: string[], mark?: string) {
  const began = Date.now()
  const started = spawn(program, given, {
    cwd: place.folder,
    env: { ...place.environment, DISPLAY: display, RIDAVUZ_ENGINE_BIN: engineProgram, RIDAVUZ_DEBUG_PORT: '0' },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [started.stdout, started.stderr])
    stream.setEncoding('utf8').on('data', (text) => (output += text))
  const address = await until('a debugging port', () => /(?:Debugging: |listening on )(\S+)/.exec(output)?.[1])
  // Looking on would slow it down: the browser remembers when it painted.
  await new Promise((over) => setTimeout(over, 2_000))
  const browser = await chromium.connectOverCDP(address)
  const page = await until('a page', () => browser.contexts()[0]?.pages()[0])
  const timeOf = (name: string) =>
    until(name, () =>
      page.evaluate((name) => {
        const [entry] = performance.getEntriesByName(name)
        return entry && performance.timeOrigin + entry.startTime
      }, name),
    )
  const painted = (await timeOf('first-contentful-paint')) - began
  const marked = mark ? (await timeOf(mark)) - began : painted
  await browser.close()
  started.kill('SIGTERM')
  await until('its end', () => place.processes().length === 0)
  return { painted, marked }
}
