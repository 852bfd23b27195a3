import { createSignal } from '#core/signal.ts'

/** Connectors may be other ones now: a plugin has come, gone or changed. */
const changed = createSignal()

export const notifyConnectorsChanged = (): void => changed.tell()
export const onConnectorsChanged = changed.on
