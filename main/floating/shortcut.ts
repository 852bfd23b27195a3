/** The one shortcut that works in every program: it asks the Vuzez something. */
import { normalizeAccelerator } from '#core/keys/accelerators.ts'
import type { GlobalShortcuts } from '#desktop/shell.ts'

export const defaultFloatingAccelerator = (system: NodeJS.Platform) =>
  system === 'darwin' ? 'Alt+Space' : 'Control+Alt+Space'

export type SwapOutcome =
  /** `held` is false where the system has no such shortcuts. */
  { ok: true; accelerator: string; held: boolean } | { ok: false; problem: 'invalid' | 'taken' }

/** Moves the shortcut to other keys. When these can't be had, the old ones go on working. */
export async function swapGlobalShortcut(
  held: string | null,
  requested: string,
  {
    register,
    unregister,
  }: { register(keys: string): ReturnType<GlobalShortcuts['register']> } & Pick<GlobalShortcuts, 'unregister'>,
): Promise<SwapOutcome> {
  const accelerator = normalizeAccelerator(requested)
  if (accelerator === null) return { ok: false, problem: 'invalid' }
  if (accelerator === held) return { ok: true, accelerator, held: true }
  const outcome = await register(accelerator)
  if (outcome === 'invalid' || outcome === 'taken') return { ok: false, problem: outcome }
  if (held !== null) unregister(held)
  return { ok: true, accelerator, held: outcome === 'registered' }
}
