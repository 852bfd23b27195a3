/** When Mod+F means the conversation, and not something that has a search of its own. */
import { chordBinding } from '#core/keys/chords.ts'
import { keyEventMatches } from '#core/keys/press.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { REVIEW_EDITOR, TERMINAL } from '#renderer/shell/keyboard/editable.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'

const FIND = chordBinding('Mod+F')

const searchesItself = [
  ...[TERMINAL, '[data-terminal-pane]', '.cm-editor', REVIEW_EDITOR],
  ...['terminal', 'editor', 'browser', 'files', 'review'].map((pane) => `[data-pane="${pane}"]`),
  ...['[data-palette]', '[data-vuzez-center]', '[data-vuzez-full]', '[data-settings-window]', '[data-settings-page]'],
].join()

export function isFindKey(event: KeyboardEvent): boolean {
  if (event.defaultPrevented || isComposing(event) || !keyEventMatches(FIND, event, isMac)) return false
  const place = event.target instanceof Element ? event.target : document.activeElement
  return (
    !place?.closest(searchesItself) &&
    !document.querySelector('[data-vuzez-center], [data-vuzez-full]') &&
    !isOverlayOpen()
  )
}
