/** How cloud computers are doing, in the person's words. */
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import type { EnvironmentRowState } from './board.ts'
import type { CloudComputer, ComputerTrouble } from './records.ts'

/**
 * Trouble shows only on a cold computer: a hot one reads as ready even when `withUsage` has kept
 * its lost work.
 */
export function computerStateWord({ heat, trouble }: Pick<CloudComputer, 'heat' | 'trouble'>): string {
  if (heat !== 'cold') return translate(heat === 'hot' ? 'state.ready_to_use' : 'state.starting')
  return translate(trouble ? 'state.needs_attention' : 'state.off')
}

/**
 * Rows have their own states, apart from `ComputerHeat`: `warming` here is `starting` there.
 * `satisfies` makes a state without a text a type error.
 */
const heats = {
  hot: 'state.ready_to_use',
  warming: 'state.starting',
  cold: 'state.off',
  failed: 'state.couldnt_start',
} as const satisfies Record<EnvironmentRowState['state'], TextKey>

export const heatWord = (state: EnvironmentRowState['state']): string => translate(heats[state])

/**
 * Kinds that are missing here, `retry` and `failed`, get their words from the code.
 */
const lost: Partial<Record<ComputerTrouble['kind'], TextKey>> = {
  files_lost: 'env.files_lost',
  work_lost: 'env.work_lost',
  save_failed: 'env.save_failed',
}

const failures: Readonly<Record<string, TextKey>> = {
  computer_vm_start_failed: 'env.failure.start_failed',
  computer_vm_setup_failed: 'environment.setup_failed',
  computer_vm_failed: 'env.failure.host_failed',
  computer_vm_create_absent: 'env.failure.absent',
  computer_vm_start_cancelled: 'env.failure.cancelled',
  computer_vm_state_timeout: 'env.failure.timeout',
  computer_vm_engine_restart_failed: 'env.failure.engine',
  computer_vm_ready_copy_unavailable: 'env.failure.ready_copy',
}

/**
 * A loss is told by its kind, whatever the code. Being busy counts only for `retry`; the same code
 * with `failed` isn't in `failures` either and ends in the general text.
 */
export function troubleWords({ kind, code }: ComputerTrouble): string {
  const loss = lost[kind]
  if (loss) return translate(loss)
  const isBusy = code === 'computer_vm_capacity_unavailable' || code === 'computer_vm_start_rate_limited'
  if (kind === 'retry' && isBusy) return translate('env.failure.busy')
  // `hasOwn` because codes come from outside: `constructor` would otherwise find something
  // inherited.
  if (code && Object.hasOwn(failures, code)) return translate(failures[code]!)
  const failed = translate('environment.start_failed')
  // The code is shown only where trying again isn't expected to help.
  return kind === 'retry' ? failed : `${failed} ${translate('env.reason', { code: code ?? 'unknown' })}`
}

const rebuilt: Readonly<Record<string, TextKey>> = {
  rebuilt_snapshot_expired: 'env.rebuilt_expired',
  rebuilt_ready_copy_unavailable: 'env.rebuilt_copy',
  rebuilt_saved_work_lost: 'env.rebuilt_lost',
}

/**
 * A code without a text of its own is shown inside the general one.
 */
export const rebuiltWords = (code: string): string =>
  Object.hasOwn(rebuilt, code) ? translate(rebuilt[code]!) : translate('env.rebuilt_other', { code })
