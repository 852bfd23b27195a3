import { createSignal } from '#core/signal.ts'

/** Skills may be other ones now. */
const changed = createSignal()

export const notifySkillsChanged = (): void => changed.tell()
export const onSkillsChanged = changed.on
