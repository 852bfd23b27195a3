import { createSignal } from '#core/signal.ts'
import type { Inside } from '#desktop/chromium/inside.ts'
import type { Display, Displays, Rectangle } from '#desktop/shell.ts'
import { nearestDisplay } from '#desktop/system/displays.ts'

interface Area {
  left: number
  top: number
  width: number
  height: number
}

interface Told {
  id: string
  isPrimary: boolean
  isEnabled: boolean
  displayZoomFactor: number
  bounds: Area
  workArea: Area
}

/** Until the browser has told better, and on a computer whose last display was unplugged. */
const usual: Display = {
  id: '0',
  bounds: { x: 0, y: 0, width: 1280, height: 800 },
  workArea: { x: 0, y: 0, width: 1280, height: 800 },
  scale: 1,
  primary: true,
}

const area = ({ left, top, width, height }: Area): Rectangle => ({ x: left, y: top, width, height })

export function createDisplays(inside: Inside): Displays {
  const changed = createSignal()
  let known: Display[] = [usual]

  async function read() {
    const told = (await inside.extension('() => chrome.system.display.getInfo()')) as Told[]
    const now = told
      .filter((display) => display.isEnabled)
      .map((display) => ({
        id: display.id,
        bounds: area(display.bounds),
        workArea: area(display.workArea),
        // Only some systems tell it; sizes are in the units of windows either way.
        scale: display.displayZoomFactor || 1,
        primary: display.isPrimary,
      }))
      .sort((one, other) => Number(other.primary) - Number(one.primary))
    if (now.length === 0 || JSON.stringify(now) === JSON.stringify(known)) return
    known = now
    changed.tell()
  }

  inside.atStart(async () => {
    const listen = "() => chrome.system.display.onDisplayChanged.addListener(() => say('displays'))"
    // The browser takes them in order, so no change falls between the two.
    await Promise.all([inside.extension(listen), read()])
  })
  inside.onExtension((event) => {
    if (event === 'displays') read().catch(() => {})
  })

  return {
    all: () => structuredClone(known),
    nearest: (point) => structuredClone(nearestDisplay(known, point)),
    onChange: changed.on,
  }
}
