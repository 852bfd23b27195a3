/** What a message costs between a page and the host. */
import { startTestShell } from '#desktop/chromium/testShell.ts'
import { type Figure, median } from './figure.ts'

const kilobyte = 'x'.repeat(1_000)
const megabyte = 'x'.repeat(1_000_000)

export async function measureBridge(): Promise<Figure[]> {
  const { shell, open, end } = await startTestShell({ '/': '<!doctype html><title>Bench</title>.' })
  shell.bridge.handle('echo', (_, value) => value)
  shell.bridge.handle('large', () => megabyte)
  const started = await shell.app.start()
  if (started.kind === 'failed') throw new Error(started.message)
  const { page } = await open()
  const times = (times: number, channel: string, ...values: unknown[]) =>
    page.call(
      `async (times, channel, values) => {
        const taken = []
        for (let round = 0; round < times; round++) {
          const began = performance.now()
          await port.invoke(channel, ...values)
          taken.push(performance.now() - began)
        }
        return taken
      }`,
      [times, channel, values],
    ) as Promise<number[]>
  await times(100, 'echo', kilobyte)
  const small = await times(500, 'echo', kilobyte)
  const large = await times(30, 'large')
  await end()
  return [
    { what: '1 KB from a page to the host and back', value: median(small), most: 2, unit: 'ms' },
    { what: '1 MB from the host to a page', value: median(large), most: 60, unit: 'ms' },
  ]
}
