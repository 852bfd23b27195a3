import type { ReactNode } from 'react'
import { HOST_KIND } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'

interface AppearanceOriginProps {
  /** It differs from what everybody begins with. */
  saved: boolean
  /** It is tried first, and applies when it is saved. */
  preview?: boolean
}

export function AppearanceOrigin({ saved, preview = false }: AppearanceOriginProps): ReactNode {
  const whose = translate('common.pair', {
    a: translate(saved ? 'editor.saved' : 'settings.default'),
    b: translate(HOST_KIND === 'desktop' ? 'settings.profile.desktop' : 'settings.profile.browser'),
  })
  const when = translate(preview ? 'settings.profile.after_save' : 'settings.profile.immediate')
  return (
    <span data-settings-origin={saved ? 'saved' : 'default'}>{translate('common.pair', { a: whose, b: when })}</span>
  )
}
