/** The small window on the desktop: it is there at once, so it fetches nothing that only the others need. */
import { createRoot } from 'react-dom/client'
import { installLanguage } from '#renderer/foundation/page/language.ts'
import { installAppearanceEngine } from '#renderer/foundation/page/look/appearance.ts'
import { RenderErrorBoundary } from '#renderer/kit/errors/RenderErrorBoundary.tsx'
import { FloatingApp } from '#renderer/vuzez/floating/FloatingApp.tsx'

export async function showFloatingPage(root: HTMLElement): Promise<void> {
  await installLanguage().ready
  installAppearanceEngine()
  createRoot(root, { onCaughtError() {} }).render(
    <RenderErrorBoundary name="app">
      <FloatingApp />
    </RenderErrorBoundary>,
  )
}
