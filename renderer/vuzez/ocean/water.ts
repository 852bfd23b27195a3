/**
 * What is drawn into the window's own water: light from above, and washes that tell how the open conversation is doing. It
 * changes the token that all who paint with water read, so strips over scrolled text match, and at rest there is nothing
 * above or below the page that would cost anything.
 */
import type { AtmospherePhase } from './atmosphere.ts'

/**
 * The shafts of light stand on the one side, the washes from above on the other: together they would be too bright to read on.
 * Need and failure rise from below, where they are answered.
 */
const fromBelow = 'var(--ocean-reach, 50%) 34% at var(--ocean-answer, 50%) 100%'
const washes = {
  working: { shape: '42% 44% at 38% 0%', ink: 'var(--accent)', share: 9 },
  group: { shape: '42% 48% at 38% 0%', ink: 'var(--live-mark)', share: 8 },
  breath: { shape: '44% 72% at 38% 0%', ink: 'var(--live-mark)', share: 9 },
  attention: { shape: fromBelow, ink: 'var(--lantern-light)', share: 100 },
  failed: { shape: fromBelow, ink: 'var(--danger-mark)', share: 12 },
}
type Wash = keyof typeof washes
const names = Object.keys(washes) as Wash[]

/** To fade evenly over a whole window would cost many times as much. */
const steps = 4
const stepMs = 350

export interface Water {
  /** The address of a picture; null for the theme's own light. */
  light(picture: string | null): void
  tell(phase: AtmospherePhase, atOnce: boolean): void
  /** Between which edges of the window the conversation is answered. */
  answerAt(left: number, right: number): void
  end(): void
}

export function createWater(page = document): Water {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(':root { --own-light: var(--surface-light) } [data-shell] {}')
  const { style } = sheet.cssRules[1] as CSSStyleRule
  page.adoptedStyleSheets.push(sheet)

  /** How far each wash has come, in steps. */
  const levels = new Map<Wash, number>()
  let phase: AtmospherePhase = 'home'
  let timer: ReturnType<typeof setTimeout> | undefined

  function paint() {
    const layers = [...levels].map(([name, level]) => {
      const { shape, ink, share } = washes[name]
      const colour = `color-mix(in srgb, ${ink} ${(share * level) / steps}%, transparent)`
      return `radial-gradient(ellipse ${shape}, ${colour}, transparent) fixed`
    })
    style.setProperty('--surface-light', [...layers, 'var(--ocean-light, var(--own-light))'].join(', '))
  }

  function step(size: number) {
    clearTimeout(timer)
    let isMoving = false
    for (const name of names) {
      const [level, target] = [levels.get(name) ?? 0, name === phase ? steps : 0]
      const next = level < target ? Math.min(target, level + size) : Math.max(target, level - size)
      if (next > 0) levels.set(name, next)
      else levels.delete(name)
      isMoving ||= next !== target
    }
    paint()
    if (isMoving) timer = setTimeout(step, stepMs, 1)
  }

  paint()
  return {
    light(picture) {
      if (picture) style.setProperty('--ocean-light', `url(${picture}) 0 0 / 100% 100%`)
      else style.removeProperty('--ocean-light')
    },
    tell(next, atOnce) {
      if (next === phase && !atOnce) return
      phase = next
      step(atOnce ? steps : 1)
    },
    answerAt(left, right) {
      style.setProperty('--ocean-answer', `${(left + right) / 2}px`)
      style.setProperty('--ocean-reach', `${(right - left) / 2}px`)
    },
    end() {
      clearTimeout(timer)
      page.adoptedStyleSheets = page.adoptedStyleSheets.filter((other) => other !== sheet)
    },
  }
}
