/** What the palette finds of folders above this one. Whoever has it puts it in, in their `register.ts`. */
import { slot } from '#renderer/foundation/slots.ts'
import type { HostView } from '#renderer/foundation/state/contexts.ts'
import type { ThingItem } from './items.ts'

const none: readonly ThingItem[] = []

/** The pages of the settings that this window has. Asked once each time the palette opens. */
export const settingsItems = slot(async (_host: HostView): Promise<readonly ThingItem[]> => none)
/** A hook: open pull requests. The same list while nothing has changed. */
export const usePullItems = slot(() => none)
