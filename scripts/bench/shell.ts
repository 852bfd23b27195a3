/** What a message costs between a page and the host. */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startTestShell } from '#desktop/chromium/testShell.ts'
import { type Figure, median } from './figure.ts'

const kilobyte = 'x'.repeat(1_000)

/** Code and comments, as in a conversation. One letter over and over would pack into nothing. */
function realMegabyte() {
  const sources = readdirSync('renderer', { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.ts'))
  const texts = sources.sort().map((name) => readFileSync(join('renderer', name), 'utf8'))
  return texts.join('').slice(0, 1_000_000)
}

export async function measureBridge(): Promise<Figure[]> {
  const { shell, open, end } = await startTestShell({ '/': '<!doctype html><title>Bench</title>.' })
  shell.bridge.handle('echo', (_, value) => value)
  const megabyte = realMegabyte()
  shell.bridge.handle('large', () => megabyte)
  const started = await shell.app.start()
  if (started.kind === 'failed') throw new Error(started.message)
  const { page } = await open()
  /** Milliseconds for one call. The page's clock is coarse: short ones are timed together, one after the other. */
  const times = (rounds: number, together: number, channel: string, ...values: unknown[]) =>
    page.call(
      `async (rounds, together, channel, values) => {
        const taken = []
        for (let round = 0; round < rounds; round++) {
          const began = performance.now()
          for (let call = 0; call < together; call++) await port.invoke(channel, ...values)
          taken.push((performance.now() - began) / together)
        }
        return taken
      }`,
      [rounds, together, channel, values],
    ) as Promise<number[]>
  await times(10, 10, 'echo', kilobyte)
  const small = await times(50, 10, 'echo', kilobyte)
  const large = await times(30, 1, 'large')
  await end()
  return [
    { what: '1 KB from a page to the host and back', value: median(small), most: 2, unit: 'ms' },
    { what: '1 MB from the host to a page', value: median(large), most: 60, unit: 'ms' },
  ]
}
