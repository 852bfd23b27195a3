import { type Clock, systemClock } from '#core/clock.ts'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { asAskedThen, personWaits } from '#renderer/foundation/page/personWaits.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { closeCustomize } from '#renderer/shell/stores/customize.ts'

const WAITS_MS = 5000

/** A new conversation that begins with a skill by which the agent makes something for the person. */
export function writeWithAgent(startNew: () => void, skill: string): void {
  closeCustomize({ restoreFocus: false })
  startNew()
  insertIntoComposerWhenReady(translate('composer.use_skill', { name: skill }))
}

/** As soon as there is a composer to write into. */
function insertIntoComposerWhenReady(text: string, clock: Clock = systemClock) {
  const stillWaits = personWaits()
  const end = clock.elapsed() + WAITS_MS
  const look = () => {
    const composer = document.querySelector('[data-composer]') && activeComposer()
    if (composer) {
      asAskedThen(stillWaits, () => {
        composer.insert(text)
        composer.focus()
      })
    } else if (clock.elapsed() < end) requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
}
