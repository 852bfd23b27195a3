/** How the application speaks of what the agent may do: how much without asking, and whether it plans or works. */
import type { PermissionRule } from '#core/engine/permissions.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

/** In order of growing freedom. */
export const POSTURES = ['ask', 'accept_edits', 'auto_review', 'full_access'] as const
export type PermissionPosture = (typeof POSTURES)[number]

/** The person knows `agent` as "work". */
export const PERMISSION_MODES = ['plan', 'agent'] as const
export type PermissionMode = (typeof PERMISSION_MODES)[number]

const spellings: Record<PermissionPosture, readonly string[]> = {
  ask: ['ask', 'suggest', 'on_request', 'untrusted', 'never'],
  accept_edits: ['accept_edits', 'acceptedits', 'edits'],
  auto_review: ['auto_review', 'auto'],
  full_access: ['full_access', 'bypass', 'yolo'],
}

/** The posture that a word stands for, in any of the spellings that Engines and their settings use. */
export function parsePosture(text: string | null | undefined): PermissionPosture | null {
  const word = text?.trim().toLowerCase().replaceAll('-', '_') ?? ''
  return POSTURES.find((posture) => spellings[posture].includes(word)) ?? null
}

/** As the Engine's settings spell it. */
export const postureSetting = (posture: PermissionPosture): string => posture.replace('_', '-')

export const parsePermissionMode = (text: string | null | undefined): PermissionMode =>
  text?.trim().toLowerCase() === 'plan' ? 'plan' : 'agent'

/** Older threads have only the flag. */
export function threadPosture(thread: {
  permission_posture?: string | null | undefined
  auto_approve?: boolean | null | undefined
}): PermissionPosture | null {
  return parsePosture(thread.permission_posture) ?? (thread.auto_approve === true ? 'full_access' : null)
}

export const postureLabel = (posture: PermissionPosture): string => translate(`permission.${posture}`)

export const modeLabel = (mode: PermissionMode): string =>
  translate(mode === 'plan' ? 'permission.mode.plan' : 'permission.mode.work')

/** Both in the fewest words: work goes without saying. */
export function permissionSummary(mode: PermissionMode, posture: PermissionPosture | null): string | null {
  if (mode === 'agent') return posture && postureLabel(posture)
  const stop = modeLabel('plan')
  return posture ? translate('permission.plan_with', { stop, posture: postureLabel(posture) }) : stop
}

// Saved rules ------------------------------------------------------------------------------------------------------------

const layers = ['user', 'workspace', 'agent', 'builtin_default'] as const
const actions = ['allow', 'ask', 'deny'] as const

/** Where a rule is kept. These two show a word that they don't know as it is. */
export function ruleLayerLabel(layer: string): string {
  const known = layers.find((one) => one === layer)
  return known ? translate(`permission.layer.${known}`) : layer
}

export function ruleActionLabel(action: string): string {
  const known = actions.find((one) => one === action)
  return known ? translate(`permission.action.${known}`) : action
}

export function permissionRuleSummary(rule: Pick<PermissionRule, 'tool' | 'command' | 'path'>): string {
  const subject = rule.command || rule.path
  return subject ? `${rule.tool}: ${subject}` : rule.tool
}
