/** One creature on its canvas. */
import { MOTION } from '#renderer/kit/styled/motion.ts'
import { buildColorRamp, type ColorRamp, isLightTheme } from '#renderer/vuzez/look/ramp.ts'
import { type ActivityForm, glyphKindForForm, lookOf } from './activity.ts'
import { creatureClock } from './clock.ts'
import { drawDotField, prepareCreatureCanvas } from './draw.ts'
import { type CreaturePresence, DONE_GLYPH_MS, newFormDriver, stepFormDriver } from './motion.ts'

interface CreatureLook {
  size: number
  /** The person wants nothing to move. */
  still: boolean
  /** Turns into what it does. */
  morphs: boolean
  hollow: boolean
  /** At rest. */
  color: string | null
  activity: ActivityForm
  agents: number
  /**
   * Counts only while the activity is blocked: its glyph is then that of the work that failed.
   */
  failedKind: string | null
}

/** Smaller ones are too small for their movements to be seen. */
const SMALL_MOTION_MIN_SIZE = 40
const PET_WAKE_MS = 2400
/** Whoever hasn't come by then isn't there. */
const HOLD_AFTER_MS = 10_000

/** How long it moves after it has begun. */
function movingFor({ activity, morphs }: CreatureLook): number {
  // The result is in ms. With 0 the creature is drawn once and then holds, as a small one with a
  // badge does when done. Work in progress has no end.
  if (activity === 'rest') return 0
  if (activity === 'done') return morphs ? DONE_GLYPH_MS : 0
  if (activity === 'needs_you' || activity === 'blocked') return morphs ? HOLD_AFTER_MS : 0
  return Number.POSITIVE_INFINITY
}

const wiggle: Keyframe[] = [
  { offset: 0, transform: 'rotate(0deg) scale(1)' },
  { offset: 0.22, transform: 'rotate(-8deg) scale(1.06)' },
  { offset: 0.48, transform: 'rotate(7deg) scale(1.05)' },
  { offset: 0.72, transform: 'rotate(-4deg) scale(1.03)' },
  { offset: 0.88, transform: 'rotate(2deg) scale(1.01)' },
  { offset: 1, transform: 'rotate(0deg) scale(1)' },
]

export function createCreature(canvas: HTMLCanvasElement) {
  const clock = creatureClock()
  const driver = newFormDriver()
  let look: CreatureLook | null = null
  let ramp: ColorRamp | null = null
  /** When it began to do what it does. */
  let sinceMs = 0
  let awakeUntil = 0
  let afterwards = 0

  function draw(now: number): boolean {
    // The clock may draw between joining and the first show(), when there is nothing to draw yet.
    // show() makes it due again.
    if (!look) return false
    const { size, morphs, hollow, color, activity, agents, failedKind } = look
    const context = prepareCreatureCanvas(canvas, size)
    if (!context) return false
    const lightTheme = isLightTheme()
    // Kept from picture to picture, and built anew only after restyle() or show() has dropped it.
    ramp ??= buildColorRamp({ family: lookOf(activity).family ?? null, lightTheme, restColor: color, canvas })

    const still = look.still || size < SMALL_MOTION_MIN_SIZE
    const glyph = morphs ? glyphKindForForm(activity, failedKind) : null
    // Petting puts off the hold: one that needs the person holds after 10 000 ms, but if petted at
    // 12 000 it moves until 14 400.
    const held = now - sinceMs >= movingFor(look) && now >= awakeUntil
    const presence: CreaturePresence = { glyph, agents, form: activity, hollow, sinceMs, held }
    const field = stepFormDriver(driver, presence, ramp, now, still)
    drawDotField(context, field, { size, lightTheme, vuzezOnly: !morphs, hollow, glyph, agents })

    // One that holds still takes its check mark off all the same.
    clearTimeout(afterwards)
    const left = DONE_GLYPH_MS - (now - sinceMs)
    // A still creature asks the clock for nothing more, so it needs a timeout of its own. The 16
    // ms more make sure that the time is over when it draws.
    if (still && glyph === 'done' && left > 0) afterwards = window.setTimeout(() => clock.wake(canvas), left + 16)
    // One that holds goes on while the driver still has a form to come from, so a change isn't
    // left half done.
    return !still && (!held || driver.from !== null)
  }

  const restyle = () => {
    ramp = null
  }
  const leave = clock.join(canvas, { draw, restyle })

  return {
    show(next: CreatureLook) {
      // Only another activity or another way to show it starts the time anew. A new size, colour
      // or number of agents doesn't make a creature that holds move again.
      if (next.activity !== look?.activity || next.morphs !== look.morphs) sinceMs = performance.now()
      look = next
      // The ramp depends on the activity and the resting colour, and either may have changed.
      ramp = null
      clock.wake(canvas)
    },
    pet() {
      awakeUntil = performance.now() + PET_WAKE_MS
      // The wiggle turns the whole canvas by CSS, apart from the dots, so small creatures do it
      // too. Only the wish for stillness stops it.
      if (!look?.still) canvas.animate(wiggle, { duration: 360, easing: MOTION.easeSpring })
      clock.wake(canvas)
    },
    end() {
      // This timeout isn't the clock's, so leaving the clock wouldn't end it.
      clearTimeout(afterwards)
      leave()
    },
  }
}

export type Creature = ReturnType<typeof createCreature>
