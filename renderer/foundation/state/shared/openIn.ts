/** Opening a folder in another program of the person's. */
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { OpenInTarget } from '#core/records/application.ts'
import { readPref, writePref } from '#renderer/foundation/kept/prefs.ts'

export const readPreferredOpenIn = (): string | null => readPref('open_in.preferred')
export const writePreferredOpenIn = (target: string): void => writePref('open_in.preferred', target)

/** The preferred program, else an editor, else any. */
export function pickOpenInTarget(targets: readonly OpenInTarget[], preferred: string | null): OpenInTarget | null {
  const usable = targets.filter(({ available }) => available)
  return usable.find(({ id }) => id === preferred) ?? usable.find(({ kind }) => kind === 'editor') ?? usable[0] ?? null
}

/** False when nothing was opened, whatever the reason. */
export async function openInPreferred(api: Partial<Pick<HostApi, 'openIn'>>, folder: string | null): Promise<boolean> {
  const targets = (await api.openIn?.list().catch(() => null)) ?? []
  const target = pickOpenInTarget(targets, readPreferredOpenIn())
  const outcome = target && (await api.openIn?.open(target.id, folder).catch(() => null))
  return outcome?.ok ?? false
}
