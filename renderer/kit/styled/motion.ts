/** How things move when code moves them; style sheets have the same values as custom properties. */
import { DesignTokens } from './designTokens.ts'

const { motion, easing } = DesignTokens

/** The four numbers as the browser writes them. */
export const cubicBezier = (points: readonly number[]) => `cubic-bezier(${points.join(', ')})`

export const MOTION = {
  stateMs: motion.duration_state_ms,
  arriveMs: motion.duration_arrive_ms,
  exitMs: motion.duration_exit_ms,
  panelMs: motion.duration_panel_ms,
  scrimMs: motion.duration_scrim_ms,
  settleMs: motion.duration_settle_ms,
  moveMs: motion.duration_move_ms,
  staggerMs: motion.duration_stagger_ms,
  staggerCap: 6,
  shakeMs: motion.duration_shake_ms,
  copyMs: motion.duration_linger_ms,
  scalePress: motion.scale_press,
  scalePopover: motion.scale_popover,
  easeOut: cubicBezier(easing.out),
  easeIn: cubicBezier(easing.in),
  easePanel: cubicBezier(easing.panel),
  easeSine: cubicBezier(easing.sine),
  easeSpring: cubicBezier(easing.spring),
} as const

export const REDUCED_MOTION_QUERY = '(prefers-reduced-motion: reduce)'

/** Whether the person wants things to stay where they are: by the application's setting, or the system's. */
export function prefersReducedMotion(): boolean {
  const chosen = globalThis.document?.documentElement.dataset['motion']
  if (chosen === 'reduced' || chosen === 'still') return true
  return globalThis.matchMedia?.(REDUCED_MOTION_QUERY).matches ?? false
}

/** The entries of a list come one after the other; from the last of `cap` on, all together. */
export const staggerDelay = (index: number, cap: number = MOTION.staggerCap) =>
  Math.min(Math.max(Math.floor(index), 0), cap - 1) * MOTION.staggerMs
