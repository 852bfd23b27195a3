import { activeComposer } from '#renderer/foundation/kept/composer.ts'

const patienceMs = 5000

/** Puts the text into the composer of a conversation that is about to open, as soon as that is on the screen. */
export function fillComposerWhenOpen(conversationId: string, text: string | null): void {
  if (!text) return
  const deadline = performance.now() + patienceMs
  const look = () => {
    if (performance.now() > deadline) return
    const composer = activeComposer()
    if (composer && document.querySelector(`[data-conversation="${CSS.escape(conversationId)}"]`)) composer.insert(text)
    else requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
}
