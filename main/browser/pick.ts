/** The person clicks something in a page, and gets a short description of it for the agent. */
import { type Clock, pause } from '#core/clock.ts'
import type { Off } from '#core/signal.ts'
import type { WebView } from '#desktop/shell.ts'

export interface PickNeeds {
  clock: Clock
  view: WebView
  signal: AbortSignal
  /** Whether the person still sees the page, and it may be described. */
  available(): boolean
}

const patience = 5_000

/** Null when they gave up, or clicked what isn't described: a form may hold what is nobody's business. */
export async function runElementPicker({ clock, view, signal, available }: PickNeeds): Promise<string | null> {
  if (signal.aborted || !available()) return null
  const offs: Off[] = []
  const point = await new Promise<{ x: number; y: number } | null>((done) => {
    const stop = () => done(null)
    signal.addEventListener('abort', stop, { once: true })
    offs.push(
      view.onNavigationStart(stop),
      view.onClosed(stop),
      view.onCrashed(stop),
      view.intercept((input, at) => {
        if (input.kind === 'key' && input.key === 'Escape') {
          stop()
          return true
        }
        if (input.kind !== 'pointer' || input.type === 'move') return false
        if (input.type === 'up' && input.button === 0) done(at)
        return true
      }),
    )
  })
  // What belongs to the same press comes a moment later, and isn't for the page either.
  void pause(clock, 0).then(() => {
    for (const off of offs) off()
  })
  if (!point || !available()) return null
  const text = await view.call(describeElement, [point.x, point.y], patience).catch(() => {
    throw new Error('Element unavailable')
  })
  if (signal.aborted || !available()) return null
  if (text === null) return null
  if (typeof text !== 'string' || text.length > 2048) throw new Error('No selectable element')
  return text
}

const describeElement = `(x, y) => {
  const found = document.elementFromPoint(x, y)
  const secret = 'iframe, frame, object, embed, form, input, textarea, select, [contenteditable], [role="textbox" i]'
  if (!found || found.closest(secret)) return null
  const named = new Set(('html body main nav header footer aside section article div span p ul ol li h1 h2 h3 h4 h5 h6 ' +
    'button a img figure svg table thead tbody tr td th').split(' '))
  const steps = []
  for (let at = found; at && steps.length < 12; at = at.parentElement) {
    const tag = at.localName
    const place = at.parentElement ? [...at.parentElement.children].indexOf(at) + 1 : 1
    steps.unshift((named.has(tag) ? tag : '*') + ':nth-child(' + place + ')')
  }
  const box = found.getBoundingClientRect()
  const style = getComputedStyle(found)
  const rules = ['width: ' + Math.round(box.width) + 'px', 'height: ' + Math.round(box.height) + 'px']
  for (const name of ['display', 'color', 'background-color', 'font-size', 'font-weight', 'border-radius']) {
    const value = style.getPropertyValue(name)
    if (/^[A-Za-z0-9 (),.%/-]{1,75}$/.test(value)) rules.push(name + ': ' + value)
  }
  return steps.join(' > ') + ' { ' + rules.join('; ') + '; }'
}`
