/** Tells whoever shows plugins, or what they bring, that these are others now. */
import { createSignal } from '#core/signal.ts'

const changed = createSignal()

export const notifyPluginsChanged = (): void => changed.tell()
export const onPluginsChanged = changed.on
