/** All that a plugin brings and may do, before it runs for the first time or after it has changed. */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginDetail } from '#core/engine/plugins.ts'
import { notifyConnectorsChanged } from '#renderer/apps/connectors/changes.ts'
import { notifyPluginsChanged } from '#renderer/apps/plugins/changes.ts'
import { readPluginDetail, setPluginEnabled } from '#renderer/apps/plugins/requests.ts'
import { pluginBmhPreview } from '#renderer/apps/records/bmh.ts'
import { pluginDisplayName, pluginLine, pluginReviewState, pluginUnsupported } from '#renderer/apps/records/plugins.ts'
import { platformLabels } from '#renderer/customize/browse/additions.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { BmhChip } from './BmhChip.tsx'
import { BmhPreviewView } from './BmhPreviewView.tsx'
import { ContentHashPin } from './ContentHashPin.tsx'
import { PluginAdditionsList } from './PluginAdditionsList.tsx'
import { PluginCanSection } from './PluginCanSection.tsx'
import { PluginFacts } from './PluginFacts.tsx'
import { reviewNeedsNoAccess } from './permissions.ts'
import styles from './review.module.css'
import { pluginAddsSummary, unsupportedParts } from './texts.ts'
import { turnOnReviewed } from './turnOnReviewed.ts'

interface PluginReviewDialogProps {
  api: HostApi
  name: string
  justInstalled?: boolean
  /** The person leaves it off. */
  onClose(): void
  /**
   * Called only after a turn-on that succeeded while the dialog was still wanted. It gets the
   * detail that was turned on, which may be newer than the one first read.
   */
  onDone(detail: PluginDetail): void
}

/**
 * Reads the plugin's detail, shows it through Reviewed, and turns the plugin on only when the
 * person presses the button. Loading, a failed read and an unsupported plugin all keep that button
 * disabled. A failed turn-on leaves the dialog open with the problem and the newest detail, so
 * that the next press acts on what is then shown.
 */
export function PluginReviewDialog({ api, name, justInstalled, onClose, onDone }: PluginReviewDialogProps): ReactNode {
  useLocale()
  const [detail, setDetail] = useState<PluginDetail | null>(null)
  const [isLoading, setLoading] = useState(true)
  // Counts the presses of "try again". Its value is used for nothing else: a change reruns the
  // effect below, which reads the same plugin once more.
  const [attempt, setAttempt] = useState(0)
  const [isBusy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  // A ref and not state, because a turnOn that is already waiting holds the values of an older
  // render. Through the ref it still sees that the person has left in the meantime.
  const isLeft = useRef(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is the same question
  useEffect(() => {
    // Belongs to this one run of the effect. If the name changes or the dialog goes away before
    // the answer comes, the cleanup sets it and the late answer is dropped, so it can't replace
    // the detail of a newer read.
    let isOver = false
    setLoading(true)
    void readPluginDetail(api, name).then((read) => {
      if (isOver) return
      // A failed read gives null here, which, once loading is over, shows the error notice with
      // its "try again".
      setDetail(read)
      setLoading(false)
    })
    return () => {
      isOver = true
    }
  }, [api, name, attempt])

  // False while nothing has been read, so the warning doesn't appear during loading; the button is
  // held back by isLoading and the missing detail instead.
  const isUnsupported = detail !== null && pluginUnsupported(detail)

  async function turnOn() {
    // The guard repeats the button's conditions and also makes detail non-null for the call below.
    // A second press during a running request does nothing.
    if (!detail || isUnsupported || isBusy) return
    setBusy(true)
    setProblem(null)
    // The detail passed on is the one from the render in which the button was pressed, so what
    // gets turned on is what was on the screen.
    const told = await turnOnReviewed(api, detail)
    // After leaving, neither state nor onDone may be touched; all that can remain is to undo the
    // turn-on.
    if (isLeft.current) {
      // Undone only if this press made the difference. With enabled false before and isOn true
      // now, it is switched off again; a plugin that was already on when the review opened stays
      // on.
      if (told.isOn && !detail.enabled) await takeBack()
      return
    }
    setBusy(false)
    // Set on failure too. If the plugin changed during the review, told.detail is the newer
    // reading with its newer tokens, and the next press sends those.
    setDetail(told.detail)
    setProblem(told.problem)
    if (told.isOn) onDone(told.detail)
  }

  /** "Not now" came while it was being turned on. */
  async function takeBack() {
    // The switch-off is awaited before either notice goes out, so listeners hear of it after the
    // request has ended and not while it is still running.
    await setPluginEnabled(api, name, false)
    notifyPluginsChanged()
    notifyConnectorsChanged()
  }

  // The way out for both "Not now" and closing the dialog. It works while a turn-on is running as
  // well: the flag is set here, and turnOn finds it when its answer arrives.
  function leave() {
    isLeft.current = true
    onClose()
  }

  return (
    <ModalDialog
      open
      onOpenChange={(open) => open || leave()}
      title={detail ? pluginDisplayName(detail) : translate('customize.plugins')}
      description={detail && pluginLine(detail)}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" onClick={leave}>
            {translate('plugins.not_now')}
          </Button>
          <Button
            variant="primary"
            loading={isBusy}
            disabled={isLoading || !detail || isUnsupported}
            onClick={() => void turnOn()}
          >
            {translate('plugins.turn_on')}
          </Button>
        </>
      }
    >
      <div className={styles.review}>
        {isLoading && (
          <div role="status" aria-busy aria-label={translate('composer.menu_loading')}>
            <Skeleton shape="text" lines={3} delay={150} />
          </div>
        )}
        {!isLoading && !detail && (
          <Notice
            tone="error"
            announce={false}
            title={translate('plugins.blocked')}
            action={{ label: translate('action.try_again'), onPress: () => setAttempt(attempt + 1) }}
          />
        )}
        {isUnsupported && <Notice tone="warning" title={translate('plugins.not_supported')} />}
        {detail && justInstalled && <p>{translate('plugins.review.installed_step')}</p>}
        {detail && <Reviewed detail={detail} />}
        {problem && (
          <div role="alert">
            <Notice tone="error" announce={false} title={problem} />
          </div>
        )}
      </div>
    </ModalDialog>
  )
}

/**
 * Lays out one detail from top to bottom and keeps no state, so a newer detail from turnOn
 * replaces everything shown at once. The block about having no access appears only if
 * reviewNeedsNoAccess agrees, and of the diagnostics only those of level "error" are listed.
 */
function Reviewed({ detail }: { detail: PluginDetail }) {
  const { review, diagnostics, content_hash, platforms } = detail
  // Null when every capability is supported, and then no warning is rendered. This is separate
  // from the dialog's isUnsupported, which blocks turning on; a warning here doesn't disable the
  // button.
  const parts = unsupportedParts(detail)
  const bmh = pluginBmhPreview(detail)
  return (
    <>
      <p className={styles.summary}>
        {[pluginAddsSummary(detail), ...platformLabels(platforms)].join(' · ')} <BmhChip plugin={detail} />
      </p>
      {/* First, so that nobody says yes before they have seen it. */}
      <div className={styles.card}>
        <PluginCanSection review={review} />
      </div>
      {reviewNeedsNoAccess(review) && (
        <DetailBlock title={translate('plugins.cannot_title')}>
          <p className={styles.remark}>{translate('plugins.cannot_line')}</p>
        </DetailBlock>
      )}
      <DetailBlock title={translate('plugins.what_it_adds')}>
        <PluginAdditionsList detail={detail} />
      </DetailBlock>
      {bmh && <BmhPreviewView preview={bmh} showHash={false} />}
      {parts && <Notice tone="warning" title={parts} />}
      {diagnostics.map(
        ({ level, code, message }) =>
          level === 'error' && (
            <p key={`${code} ${message}`} className={styles.problem}>
              {message}
            </p>
          ),
      )}
      <ContentHashPin hash={content_hash} state={pluginReviewState(detail)} />
      <PluginFacts detail={detail} />
    </>
  )
}
