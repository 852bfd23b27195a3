import { type RefObject, useEffect } from 'react'
import type { ComposerApi } from '#renderer/composer/box/types.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { useCenterCovered } from '#renderer/shell/stores/center.ts'
import { focusedElement, giveFocus } from '#renderer/shell/stores/elements.ts'
import { registerVuzezFullView } from '#renderer/shell/stores/vuzezView.ts'
import type { HomePageState } from './pageState.ts'

const firstButton = ':is([data-trust], [data-quick-setup]) button:not(:disabled, [aria-disabled="true"])'

/** Where the focus goes as the page changes. It is never taken from anybody. */
export function useHomeFocus(
  state: HomePageState,
  page: RefObject<HTMLElement | null>,
  composer: RefObject<ComposerApi | null>,
): void {
  const toasts = useToastManager()
  const isCovered = useCenterCovered()

  // The button that settled something is gone with its block.
  useEffect(() => {
    if (isCovered || focusedElement()) return
    // The question as a whole: a key that was meant for the composer must not answer it.
    if (state === 'trust') giveFocus(page.current?.querySelector<HTMLElement>('[data-trust-question]'))
    else composer.current?.focus()
  }, [state, isCovered, page, composer])

  // Without a model the Vuzez has nothing to show: who asks for it is led to what comes first.
  useEffect(() => {
    if (state !== 'no_model' || isCovered) return
    return registerVuzezFullView({
      focus: () => void giveFocus(page.current?.querySelector<HTMLElement>(firstButton)),
      explain: () => void toasts.add({ title: translateLive('empty.no_model') }),
    })
  }, [state, isCovered, page, toasts])
}
