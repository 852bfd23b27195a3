/** The keys of the chip: one opens the choice of a model, the other goes on to the next level of thinking. */
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { formatKeyBinding, keyBindingKeyNames } from '#core/keys/chords.ts'
import { levelWished } from '#renderer/composer/models/commands.ts'
import { MODEL_CHIP_STACK } from '#renderer/foundation/engine/modelPicker.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useActionHandler } from '#renderer/shell/actions/handlers.ts'
import type { ActionId } from '#renderer/shell/actions/order.ts'
import { useActionBindings } from '#renderer/shell/actions/shortcuts/bindings.ts'

/** A composer in a dialog lies over another one: only the chip that came last answers. */
export function useIsOnTop(): () => boolean {
  const [chip] = useState(() => ({}))
  useEffect(() => {
    MODEL_CHIP_STACK.push(chip)
    return () => void MODEL_CHIP_STACK.splice(MODEL_CHIP_STACK.indexOf(chip), 1)
  }, [chip])
  return useCallback(() => MODEL_CHIP_STACK.at(-1) === chip, [chip])
}

interface Levels<Level extends string> {
  isOnTop(): boolean
  ring: readonly Level[]
  shown: Level
  choose(level: Level): void
}

export function useThinkingKeys<Level extends string>({ isOnTop, ring, shown, choose }: Levels<Level>): void {
  const toasts = useToastManager()
  useActionHandler('app.thinking', () => {
    const next = ring[(ring.indexOf(shown) + 1) % ring.length]
    if (isOnTop() && next !== undefined) choose(next)
  })
  const hear = useEffectEvent((wished: string) => {
    if (!isOnTop()) return
    const level = ring.find((one) => one === wished)
    if (level !== undefined) choose(level)
    else toasts.add({ title: translateLive('actions.not_done') })
  })
  useEffect(() => levelWished.on((level) => hear(level)), [])
}

/** As a tooltip shows them, and as `aria-keyshortcuts` has them. */
export function useKeyNames(id: ActionId) {
  const bindings = useActionBindings(id)
  return {
    shown: bindings[0] && formatKeyBinding(bindings[0], isMac),
    all: bindings.map((binding) => keyBindingKeyNames(binding, isMac)).join(' ') || undefined,
  }
}
