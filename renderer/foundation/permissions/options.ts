/** What the person can choose among, and the ring in which the dial goes through it. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import {
  modeLabel,
  PERMISSION_MODES,
  type PermissionMode,
  type PermissionPosture,
  POSTURES,
  parsePosture,
  postureLabel,
} from './words.ts'

export interface PermissionOption<Value extends string> {
  value: Value
  label: string
  detail: string
  disabled?: boolean
}

/** One dial sets both posture and mode: planning is a stop between the postures. */
export type RingValue = PermissionPosture | 'plan'

const RING: readonly RingValue[] = ['ask', 'accept_edits', 'plan', 'auto_review', 'full_access']

/** What an Engine that names no postures can be expected to have. */
const usual: readonly PermissionPosture[] = ['ask', 'auto_review', 'full_access']

/** `offered` are the words of the Engine's setting. What holds now is listed even where it is no longer offered. */
export function postureOptions(
  offered: readonly string[] | null | undefined,
  current: PermissionPosture | null,
): PermissionOption<PermissionPosture>[] {
  const allowed = offered?.map(parsePosture) ?? usual
  const listed = POSTURES.filter((posture) => posture === current || allowed.includes(posture))
  // Beside a posture that lets edits through, asking is told by what it does about edits.
  const ask = listed.includes('accept_edits') ? 'ask_edits' : 'ask'
  return listed.map((value) => ({
    value,
    label: postureLabel(value),
    detail: translate(`permission.detail.${value === 'ask' ? ask : value}`),
  }))
}

const modeOption = <Mode extends PermissionMode>(value: Mode): PermissionOption<Mode> => ({
  value,
  label: modeLabel(value),
  detail: translate(value === 'plan' ? 'permission.mode.detail.plan' : 'permission.mode.detail.work'),
})

export const permissionModeOptions = (): PermissionOption<PermissionMode>[] => PERMISSION_MODES.map(modeOption)

export function permissionRingOptions(
  offered: readonly string[] | null | undefined,
  current: PermissionPosture | null,
): PermissionOption<RingValue>[] {
  const all: PermissionOption<RingValue>[] = [modeOption('plan'), ...postureOptions(offered, current)]
  return RING.flatMap((value) => all.filter((option) => option.value === value))
}

export const ringValue = (mode: PermissionMode, posture: PermissionPosture | null): RingValue =>
  mode === 'plan' ? 'plan' : (posture ?? 'ask')

export const nextRingValue = (ring: readonly RingValue[], current: RingValue): RingValue =>
  ring[(ring.indexOf(current) + 1) % ring.length] ?? 'plan'

/** Where somebody else has fixed the posture, one can still plan. */
export function lockPostureOptions<Option extends PermissionOption<string>>(
  options: readonly Option[],
  locked: boolean,
  current: string | null,
): readonly Option[] {
  if (!locked) return options
  return options.map((option) => (['plan', current].includes(option.value) ? option : { ...option, disabled: true }))
}

/** `declinedAt` is where the dial stood when full access was declined: from there the ring goes on behind it. */
export function ringState(
  options: readonly PermissionOption<RingValue>[],
  current: RingValue,
  declinedAt: RingValue | null,
): { ring: RingValue[]; current: RingValue } {
  return {
    ring: options.filter(({ disabled }) => !disabled).map(({ value }) => value),
    current: declinedAt === current ? 'full_access' : current,
  }
}
