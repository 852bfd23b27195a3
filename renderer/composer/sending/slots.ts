/** What a conversation on a cloud computer needs of the settings: its model, and a key for that model's provider. */
import type { CloudRoute } from '#renderer/composer/models/platformProviders.ts'
import { slot } from '#renderer/foundation/slots.ts'
import type { ModelFields, ThreadCommands } from '#renderer/foundation/thread/types.ts'

/** By the scope of the draft. Null when none was chosen. */
export const routeOf = slot((_scope: string): CloudRoute | null => null)
export const rememberRoute = slot((_scope: string, _route: CloudRoute) => {})

/** May ask the person for a key, and wait for it. */
export const ensureModelKey = slot(
  async (
    _commands: ThreadCommands,
    _route: ModelFields,
  ): Promise<'ready' | 'gone' | 'unconfirmed' | 'cancelled' | 'failed'> => 'ready',
)
