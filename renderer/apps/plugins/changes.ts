/** Tells whoever shows plugins, or what they bring, that these are others now. All windows have the same. */
import { createSignal } from '#core/signal.ts'

const changed = createSignal()
const windows = new BroadcastChannel('ridavuz:plugins')
windows.onmessage = () => changed.tell()

export function notifyPluginsChanged(): void {
  changed.tell()
  windows.postMessage(null)
}
export const onPluginsChanged = changed.on
