/** What stands above the box when something has gone wrong. */
import { memo, type RefObject, useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { flushDraft } from '#renderer/foundation/kept/drafts.ts'
import { durableStatus, flushRecords } from '#renderer/foundation/kept/records.ts'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import { findSetupCommand } from '#renderer/foundation/page/setupCommands.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { subscribeOnline } from '#renderer/foundation/thread/stream/online.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { SetupCommandBar } from '#renderer/transcript/setup/SetupCommandBar.tsx'
import { useCanOpenTerminalHere } from '#renderer/transcript/setup/useCanOpenTerminalHere.ts'
import type { Box } from './box.ts'
import styles from './composer.module.css'
import { retrySend } from './send.ts'

interface NoticesProps {
  box: Box
  root: RefObject<HTMLElement | null>
  cloud: boolean
  agents: boolean
  /**
   * The reason why no new work begins, as the text a person reads, or null. The same text may
   * stand in the draft as its problem, and that is how it is found again below.
   */
  held: string | null
}

export const Notices = memo(function Notices({ box, root, cloud, agents, held }: NoticesProps) {
  useLocale()
  const { scope } = box
  // The selector gives a boolean, so failures of other scopes draw nothing here. Either record is
  // enough: the draft itself or the queue behind it.
  const isUnsaved = useStore(
    durableStatus,
    ({ failed }) => failed.has(`draft:${scope}`) || failed.has(`queue:${scope}`),
  )
  const problem = useStore(box.draft, ({ problem }) => problem)
  // A retry leaves the old problem standing while it runs. So `sending` together with a problem
  // means that the button has to show its spinner.
  const isRetrying = useStore(box.draft, ({ sending, problem }) => sending && problem !== null)
  const canTerminal = useCanOpenTerminalHere() && !cloud
  const agentWords = useAgentWords(root, agents)
  usePassingProblems(box, held)

  // A problem may come without words. With a retry it gets the general sentence, without one it
  // stays null and no notice is drawn.
  const message = problem?.message ?? (problem?.retry ? translate('outcome.not_sent') : null)
  // While there is a problem only its own message is searched, even if it names no command. So the
  // bar inside the notice and the one below it can't both show.
  const setup = findSetupCommand(problem ? message : agentWords)
  const tryAgain = translate('action.try_again')
  return (
    <>
      {isUnsaved && scope && (
        <div data-draft-save-failed="">
          <Notice
            tone="warning"
            className={styles.notice}
            action={{ label: tryAgain, onPress: () => void saveAgain(box, scope) }}
          >
            {translate('composer.save_failed')}
          </Notice>
        </div>
      )}
      {message && (
        // Another message is another notice, which is read aloud anew.
        <div key={message} data-composer-problem="">
          <Notice
            tone="warning"
            className={styles.notice}
            action={problem?.retry && { label: tryAgain, loading: isRetrying, onPress: () => void retrySend(box) }}
          >
            <p dir="auto" className={styles.problem}>
              {message}
            </p>
            {setup && <SetupCommandBar setup={setup} canTerminal={canTerminal} compact flush />}
          </Notice>
        </div>
      )}
      {!problem && setup && (
        <div data-agent-setup-recovery="">
          <SetupCommandBar setup={setup} canTerminal={canTerminal} compact flush />
        </div>
      )}
    </>
  )
})

/** A draft that couldn't be read has nothing pending, and is tried again all the same. */
async function saveAgain({ field }: Box, scope: string) {
  // Asked before the wait and called after it: the focus moves only if both saves succeeded and
  // the answer is still yes.
  const stillWaits = personWaits()
  const areSaved = await Promise.all([flushRecords(), flushDraft(scope)])
  if (areSaved.every(Boolean) && stillWaits()) field.current?.focus()
}

/** Some problems end by themselves. */
function usePassingProblems({ draft }: Box, held: string | null) {
  useEffect(() => {
    // The text is compared with the problem of this moment, so a newer one stays. If 'Refused' has
    // taken the place of the offline notice, coming online removes nothing.
    const drop = (message: string) => {
      if (draft.getState().problem?.message === message) draft.setState({ problem: null })
    }
    const off = subscribeOnline((online) => online && drop(translate('notice.offline')))
    // The cleanup still knows the former `held`. When the reason changes from one text to another,
    // or to null, the notice that quotes the former one goes with it.
    return () => {
      off()
      if (held !== null) drop(held)
    }
  }, [draft, held])
}

/** What the model chip says of an agent from outside; it may name the command that sets the agent up. */
function useAgentWords(root: RefObject<HTMLElement | null>, watches: boolean): string | null {
  // Outlives a change of `watches` to false, which is why the last line of the hook checks
  // `watches` again.
  const [words, setWords] = useState<string | null>(null)
  useEffect(() => {
    // The row is looked up in the page once the effect runs, because another component draws it.
    // Without it there is nothing to observe, and the words stay as they are.
    const controls = watches ? root.current?.querySelector('[data-composer-controls]') : null
    if (!controls) return
    const look = () => setWords(controls.querySelector('[data-agent-options-words]')?.textContent ?? null)
    const changes = new MutationObserver(look)
    changes.observe(controls, { childList: true, characterData: true, subtree: true })
    // An observer reports only what changes after it was attached, so words that are already there
    // have to be read once by hand.
    look()
    return () => changes.disconnect()
  }, [root, watches])
  return watches ? words : null
}
