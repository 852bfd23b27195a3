/** Where the monitors are that a display consists of. */
import type { Display } from './display.ts'
import { bytes, words } from './packets.ts'

export interface Monitor {
  x: number
  y: number
  width: number
  height: number
  primary: boolean
}

const requests = { version: 0, monitors: 42 }

export async function monitorsOf(display: Display): Promise<Monitor[]> {
  const whole = { x: 0, y: 0, width: display.width, height: display.height, primary: true }
  const found = await display.extension('RANDR')
  if (!found) return [whole]
  const version = await display.ask(found.code, requests.version, words(1, 5))
  // Monitors can be asked for only from version 1.5 on. With 1.4 the whole display counts as one
  // monitor.
  if (version.word(8) === 1 && version.word(12) < 5) return [whole]
  const answer = await display.ask(found.code, requests.monitors, words(display.root), bytes(1, 0, 0, 0))
  const monitors: Monitor[] = []
  let at = 32
  // The first monitor stands right after the answer's 32 bytes. One with two outputs takes 24 + 4
  // * 2 = 32 bytes, so the next is read at 64.
  for (let left = answer.word(12); left > 0; left--) {
    const [x, y, width, height] = [
      answer.signed(at + 8),
      answer.signed(at + 10),
      answer.half(at + 12),
      answer.half(at + 14),
    ]
    monitors.push({ x, y, width, height, primary: answer.byte(at + 4) === 1 })
    // After each come the outputs that show it.
    at += 24 + 4 * answer.half(at + 6)
  }
  // No monitor in the answer still gives one entry, so callers never get an empty list.
  return monitors.length ? monitors : [whole]
}
