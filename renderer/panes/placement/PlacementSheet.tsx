/** Asks where to, tells what that takes, and begins the move. */
import { type ReactNode, useEffect, useState } from 'react'
import type { PlacementTarget } from '#core/engine/placements.ts'
import { type PlacementQuote, quotePlacement, requestPlacement } from '#renderer/foundation/cloud/placement.ts'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { OperationKey } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { RadioGroup, RadioOption } from '#renderer/kit/choice/RadioGroup.tsx'
import { usePortalContainer } from '#renderer/kit/core/react/portal.ts'
import { CloudIcon } from '#renderer/kit/icons/icons.ts'
import { PopoverContentPart, PopoverRoot, PopoverTitle } from '#renderer/kit/popover/popoverParts.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import sheet from '#renderer/shell/pieces/smallSheet.module.css'
import styles from './placement.module.css'

interface PlacementSheetProps {
  open: boolean
  onOpenChange(open: boolean): void
  anchor: HTMLElement | null
  threadId: string
  to: 'cloud' | 'this-mac'
  choices: readonly CloudEnvironment[]
}

/**
 * The content is mounted only while the sheet is open, so each opening starts over: first choice,
 * fresh quote, no error and no key from before.
 */
export function PlacementSheet({ open, onOpenChange, anchor, ...about }: PlacementSheetProps): ReactNode {
  const container = usePortalContainer() ?? document.body
  return (
    <PopoverRoot open={open} onOpenChange={onOpenChange} container={container}>
      <PopoverContentPart
        className={joinClasses(classes.overlay, classes.anchored, sheet.sheet)}
        anchor={anchor ?? undefined}
        align="end"
        sideOffset={12}
        collisionPadding={16}
        data-placement-sheet={about.to}
      >
        {open && <Content {...about} onClose={() => onOpenChange(false)} />}
      </PopoverContentPart>
    </PopoverRoot>
  )
}

/**
 * Seconds become milliseconds for formatDuration, so 20 is passed as 20000. Zero gives an empty
 * text, which is filtered out before the words are joined.
 */
const placementQuoteText = ({ seconds }: Pick<PlacementQuote, 'seconds'>): string =>
  seconds ? translate('placement.takes', { time: formatDuration(seconds * 1000) }) : ''

type ContentProps = Pick<PlacementSheetProps, 'threadId' | 'to' | 'choices'> & { onClose(): void }

/**
 * Asks for a quote as soon as it shows, and again after another choice or another try. The quote
 * opens the way for move, which sends the request and closes the sheet if it was accepted. A
 * failed quote is kept as problem, a failed request as error, since only the first needs a new
 * quote.
 */
function Content({ threadId, to, choices, onClose }: ContentProps) {
  const api = useHost(({ api }) => api)
  // Read on the first drawing only. On the way back the choices are empty, so this is null.
  const [chosen, setChosen] = useState(choices[0]?.id ?? null)
  const [tries, setTries] = useState(0)
  const [quote, setQuote] = useState<PlacementQuote | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  /** Of the attempt that runs, or could be repeated. */
  const [key, setKey] = useState<OperationKey | null>(null)

  // Null only for the cloud with nothing chosen; then neither a quote nor a move is asked for.
  const targetNow = (): PlacementTarget | null =>
    to === 'this-mac' ? { kind: to } : chosen === null ? null : { kind: to, environment_id: chosen }
  const notMoved = () => translate('placement.not_moved')

  // biome-ignore lint/correctness/useExhaustiveDependencies: another try is the reason to ask again
  useEffect(() => {
    let isOver = false
    const target = targetNow()
    // What belonged to the former target goes at once, so the main button stays disabled until the
    // new quote is here. The key goes too, as it stands for one attempt at one target.
    setQuote(null)
    setProblem(null)
    setError(null)
    setKey(null)
    if (target) {
      void quotePlacement(api, threadId, target).then((answer) => {
        // Someone who switches quickly from one environment to another may get the answers in the
        // wrong order; the one for the former choice is dropped here.
        if (isOver) return
        if (answer.ok) setQuote(answer.value)
        else setProblem(answer.message ?? notMoved())
      })
    }
    return () => {
      isOver = true
    }
  }, [api, threadId, to, chosen, tries])

  async function move() {
    const target = targetNow()
    if (!target || !quote || isBusy) return
    // A repeat after a failure sends the same key as the attempt before, so that both can be
    // recognised as one operation. Another choice has cleared it, and then a new one is made.
    const own = key ?? newOperationKey()
    setKey(own)
    setBusy(true)
    setError(null)
    const answer = await requestPlacement(api, threadId, target, own)
    setBusy(false)
    // The sheet stays open with the quote intact, so the same button can try again.
    if (!answer.ok) return setError(answer.message ?? notMoved())
    onClose()
  }

  const title = translate(to === 'cloud' ? 'action.continue_on_cloud' : 'placement.bring_back')
  const trouble = problem ?? error
  // A quote of 20 seconds with no pending approvals gives one sentence, as the empty second text
  // drops out below.
  const words = quote && [
    placementQuoteText(quote),
    quote.pendingApprovals > 0 ? translatePlural('placement.asked_again', quote.pendingApprovals) : '',
  ]
  return (
    <>
      <PopoverTitle className={sheet.title}>{title}</PopoverTitle>
      <p className={sheet.body}>{translate(to === 'cloud' ? 'placement.body' : 'placement.back_body')}</p>
      {choices.length > 1 && (
        <RadioGroup legend={translate('placement.where')} value={chosen ?? ''} onValueChange={setChosen}>
          {choices.map(({ id, name }) => (
            <RadioOption key={id} value={id} label={name} />
          ))}
        </RadioGroup>
      )}
      {choices.length === 1 && (
        <p className={styles.row}>
          <CloudIcon />
          <span className="cut">{choices[0]!.name}</span>
        </p>
      )}
      <p role="status" className={styles.quote} data-placement-quote="">
        {words?.filter(Boolean).join(' ')}
      </p>
      {trouble && (
        <p role="alert" className={styles.trouble} data-placement-problem="">
          {trouble}
        </p>
      )}
      {problem && (
        <Button variant="ghost" data-placement-requote="" onClick={() => setTries((before) => before + 1)}>
          {translate('action.try_again')}
        </Button>
      )}
      <footer className={sheet.actions}>
        <Button variant="ghost" onClick={onClose}>
          {translate('signin.not_now')}
        </Button>
        <Button
          variant="primary"
          loading={isBusy}
          disabled={!quote || problem !== null}
          data-placement-go=""
          onClick={() => void move()}
        >
          {title}
        </Button>
      </footer>
    </>
  )
}
