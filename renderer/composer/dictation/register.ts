/*
 * Puts dictation into its slot in the composer, with the import inside a function so that its code
 * isn't loaded along with this registration.
 */
import { DictationButton } from '#renderer/composer/box/slots.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { fill } from '#renderer/foundation/slots.ts'

fill(
  DictationButton,
  lazyPart(async () => (await import('./DictationButton.tsx')).DictationButton),
)
