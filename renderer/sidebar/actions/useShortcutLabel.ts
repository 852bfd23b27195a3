import { formatKeyBinding } from '#core/keys/chords.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { useActionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'

/** The keys that an action has now, as a menu writes them. */
export function useShortcutLabel(actionId: string): string | undefined {
  const [binding] = useActionBindings(actionId)
  return binding && formatKeyBinding(binding, isMac)
}
