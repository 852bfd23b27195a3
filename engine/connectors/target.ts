/** Where a connector leads. Keys may stand in that too: then what is kept only shows where they stood, beside the sealed whole. */
import { maskedAddress } from '#core/secrets/address.ts'
import { maskedArguments } from '#core/secrets/commandLine.ts'
import type { Box } from '#engine/account/box.ts'

export interface Target {
  args: string[]
  url: string | null
}

export interface KeptTarget extends Target {
  /** Null where there is nothing to hide. */
  sealed_target: string | null
}

const shownOf = ({ args, url }: Target): Target => ({ args: maskedArguments(args), url: url && maskedAddress(url) })

/** Whether a key can be seen in it. */
export const showsKey = ({ args, url }: Target): boolean =>
  JSON.stringify(shownOf({ args, url })) !== JSON.stringify({ args, url })

/** Rejects when there is no keyring. */
export async function keepTarget({ args, url }: Target, box: Pick<Box, 'seal'>): Promise<KeptTarget> {
  const whole = { args, url }
  return { ...shownOf(whole), sealed_target: showsKey(whole) ? await box.seal(JSON.stringify(whole), true) : null }
}

/** Rejects with words for the person. */
export async function openTarget({ args, url, sealed_target }: KeptTarget, box: Pick<Box, 'open'>): Promise<Target> {
  if (sealed_target === null) return { args, url }
  const whole = await box.open(sealed_target)
  if (whole === null) throw new Error('Its settings are locked in the system’s keyring.')
  return JSON.parse(whole)
}
