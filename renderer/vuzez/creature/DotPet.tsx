/** The Vuzez as a living creature of many dots. Large ones turn into what it does; small ones carry a badge of it. */
import { type PointerEvent, useLayoutEffect, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useVuzezStillOrReducedMotion } from '#renderer/foundation/page/look/useVuzezStill.ts'
import { useCurrentVuzezColor } from '#renderer/vuzez/look/currentColour.ts'
import { FAMILY_INKS } from '#renderer/vuzez/look/ramp.ts'
import { type ActivityForm, lookOf, vuzezActivityForm } from './activity.ts'
import { type Creature, createCreature } from './creature.ts'
import styles from './creature.module.css'
import { warmGlyphForms } from './forms.ts'
import { type CreatureSignal, useVuzezSignal } from './signal.ts'

export interface DotPetProps {
  /** In px. */
  size: number
  /** Its name, for who doesn't see it. */
  label?: string | undefined
  /** Its name stands beside it. */
  decorative?: boolean | undefined
  /** What it does, if not what the Vuzez of this page does. */
  signal?: CreatureSignal | undefined
  /** It only ever rests. */
  restOnly?: boolean | undefined
  /** Turns into what it does, however small it is. */
  morph?: boolean | undefined
  /** Can be petted. */
  interactive?: boolean | undefined
  onPet?: (() => void) | undefined
  /** A character or "#rrggbb"; without, the colour of this page's Vuzez. */
  color?: string | null | undefined
  /** Nobody knows what it does. */
  hollow?: boolean | undefined
  className?: string | undefined
}

const FORMS_MIN_SIZE = 112
const PET_MIN_SIZE = 64

const resting: CreatureSignal = { act: 'rest' }

export function DotPet(props: DotPetProps) {
  const { size, label, decorative = false, restOnly = false, morph = false, onPet, className } = props
  const pageSignal = useVuzezSignal()
  const pageColor = useCurrentVuzezColor()
  const still = useVuzezStillOrReducedMotion()

  const signal = props.signal ?? pageSignal ?? resting
  const activity = restOnly ? 'rest' : vuzezActivityForm(signal)
  const morphs = morph || size >= FORMS_MIN_SIZE
  const canBePetted = Boolean(props.interactive) && size >= PET_MIN_SIZE
  const hollow = Boolean(props.hollow || signal.hollow)
  const color = props.color === undefined ? pageColor : props.color
  const agents = Math.max(signal.agents ?? 0, signal.runningJobs ?? 0)
  const failedKind = signal.failed?.kind ?? signal.kind ?? null

  const canvas = useRef<HTMLCanvasElement>(null)
  const creature = useRef<Creature>(null)
  useLayoutEffect(() => {
    const made = createCreature(canvas.current!)
    creature.current = made
    return made.end
  }, [])
  useLayoutEffect(
    () => creature.current?.show({ size, still, morphs, hollow, color, activity, agents, failedKind }),
    [size, still, morphs, hollow, color, activity, agents, failedKind],
  )
  useLayoutEffect(() => {
    if (morphs && !restOnly) warmGlyphForms(globalThis.requestIdleCallback)
  }, [morphs, restOnly])

  function pet({ button }: PointerEvent) {
    if (button !== 0) return
    creature.current?.pet()
    onPet?.()
  }

  const name = decorative ? { 'aria-hidden': true } : { role: 'img', 'aria-label': label }
  const place = { width: size, height: size }
  return (
    <span
      className={joinClasses(styles.creature, className)}
      style={place}
      data-activity-form={activity}
      data-tier={size > 34 ? 'small' : 'micro'}
      data-badge={morphs || activity === 'rest' ? undefined : ''}
    >
      <canvas
        ref={canvas}
        {...name}
        style={place}
        data-dot-pet=""
        data-creature-form={morphs ? activity : 'rest'}
        data-interactive={canBePetted ? '' : undefined}
        onPointerDown={canBePetted ? pet : undefined}
      />
      {!morphs && activity !== 'rest' && <Badge key={activity} form={activity} size={size > 34 ? 11 : 9} />}
    </span>
  )
}

function Badge({ form, size }: { form: ActivityForm; size: number }) {
  const { family, icon: Icon } = lookOf(form)
  return (
    <span
      aria-hidden
      className={styles.badge}
      style={{ color: family && FAMILY_INKS[family] }}
      data-vuzez-activity-glyph={form}
      data-family={family}
    >
      {Icon ? <Icon size={size} /> : <i className={styles.lantern} />}
    </span>
  )
}
