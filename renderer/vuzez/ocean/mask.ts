/** Finds the open water of a page, so that nothing ever swims under words. */
import type { OceanMask } from './sea/draw.ts'

const cell = 4
/** Around words and panels, in pixels. */
const air = 8
/** Towards them the net of light gets thinner over so many pixels, so that it has no edge. */
const thinning = 24
/** The net reaches no deeper. */
const netDepth = 136

const CLOSED = 1
const HAZE = 2

/** What is closed as a whole. */
const solid = `[data-composer], [data-right-panel], [data-cell-id], [role="dialog"], [role="alertdialog"], [role="menu"], [role="listbox"],
  button, input, textarea, svg, canvas, img, video, iframe`
/** Where somebody reads, nothing glitters. */
const hazy = '[data-conversation]:has([data-ocean-channel]), [data-vuzez-center], [data-place-sheet]'

/** Closed from edge to edge: whatever comes or goes in there, the open water stays as it is. */
const filled = '[data-ocean-channel], [data-right-panel]'

/** Whether it may be another mask after elements have come and gone. */
export const changesWater = (changes: readonly Pick<MutationRecord, 'target'>[]): boolean =>
  changes.some(({ target }) => !(target as Element).closest(filled))

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

const isShown = (element: Element) => element.checkVisibility({ visibilityProperty: true })

/** Tells the boxes of all that can be read or used. */
function eachWord(parent: Element, tell: (box: Box) => void): void {
  for (const node of parent.childNodes) {
    if (node instanceof Element) {
      if (!isShown(node) || node.hasAttribute('data-ocean-host')) continue
      if (node.matches(solid)) tell(node.getBoundingClientRect())
      else eachWord(node, tell)
    } else if (node.textContent?.trim()) {
      const range = document.createRange()
      range.selectNodeContents(node)
      tell(range.getBoundingClientRect())
    }
  }
}

export function buildOceanMask(body: HTMLElement, width: number, height: number): OceanMask {
  const [cols, rows] = [Math.ceil(width / cell), Math.ceil(height / cell)]
  const data = new Uint8Array(cols * rows)
  const fill = ({ left, top, right, bottom }: Box, room: number, kind: number) => {
    if (right <= left || bottom <= top) return
    const [from, to] = [Math.max(0, Math.floor((left - room) / cell)), Math.min(cols, Math.ceil((right + room) / cell))]
    const last = Math.min(rows, Math.ceil((bottom + room) / cell))
    for (let row = Math.max(0, Math.floor((top - room) / cell)); row < last && to > from; row++) {
      data.fill(kind, row * cols + from, row * cols + to)
    }
  }
  for (const surface of body.querySelectorAll(hazy)) {
    if (isShown(surface)) fill(surface.getBoundingClientRect(), 0, HAZE)
  }
  eachWord(body, (box) => fill(box, air, CLOSED))
  thinOut(data, cols, Math.min(rows, Math.ceil(netDepth / cell)))

  const channel = body.querySelector('[data-ocean-channel]')
  const box = channel && isShown(channel) ? channel.getBoundingClientRect() : null
  // The next words come anywhere in their column.
  const column = box && channel!.firstElementChild?.getBoundingClientRect()
  if (column) fill({ left: column.left, right: column.right, top: box.top, bottom: box.bottom }, air, CLOSED)
  return { cols, rows, cell, data, channel: box && [box.x, box.y, box.width, box.height] }
}

/** Measures from both ends how far each cell is from the next that isn't open, and leaves the near ones out by chance. */
function thinOut(data: Uint8Array, cols: number, rows: number) {
  const far = new Float32Array(cols * rows)
  for (let at = 0; at < far.length; at++) far[at] = data[at] ? 0 : thinning
  const near = (at: number, by: number) => {
    for (const [offset, distance] of [
      [1, 1],
      [cols, 1],
      [cols + 1, 1.4],
      [cols - 1, 1.4],
    ] as const) {
      far[at] = Math.min(far[at]!, (far[at + by * offset] ?? thinning) + distance * cell)
    }
  }
  for (let at = 0; at < far.length; at++) near(at, -1)
  for (let at = far.length - 1; at >= 0; at--) near(at, 1)
  for (let at = 0; at < far.length; at++) {
    const chance = (Math.imul(at + 1, 2654435761) >>> 0) / 2 ** 32
    if (!data[at] && chance > far[at]! / thinning) data[at] = HAZE
  }
}
