/** One installed plugin beside the list: what it adds and may do, where it shows, and its own settings. */
import { type ReactNode, useCallback, useEffect, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { PluginDetail, PluginRecord } from '#core/engine/plugins.ts'
import { readPluginDetail } from '#renderer/apps/plugins/requests.ts'
import { pluginBmhPreview } from '#renderer/apps/records/bmh.ts'
import { pluginDisplayName, pluginLine, pluginReviewState, pluginUnsupported } from '#renderer/apps/records/plugins.ts'
import { platformLabels } from '#renderer/customize/browse/additions.ts'
import { versionLabel } from '#core/versionOrder.ts'
import { DetailBlock } from '#renderer/customize/connectors/detail/DetailBlock.tsx'
import { DetailHead } from '#renderer/customize/place/DetailHead.tsx'
import { DetailSheet } from '#renderer/customize/place/DetailSheet.tsx'
import { BmhChip } from '#renderer/customize/plugins/review/BmhChip.tsx'
import { BmhPreviewView } from '#renderer/customize/plugins/review/BmhPreviewView.tsx'
import { ContentHashPin } from '#renderer/customize/plugins/review/ContentHashPin.tsx'
import { PluginAdditionsList } from '#renderer/customize/plugins/review/PluginAdditionsList.tsx'
import { PluginCanSection } from '#renderer/customize/plugins/review/PluginCanSection.tsx'
import { PluginFacts } from '#renderer/customize/plugins/review/PluginFacts.tsx'
import { PluginReviewStateWord } from '#renderer/customize/plugins/review/PluginReviewStateWord.tsx'
import { unsupportedParts } from '#renderer/customize/plugins/review/texts.ts'
import { PowerSwitch } from '#renderer/customize/shared/PowerSwitch.tsx'
import { latest } from '#renderer/foundation/latest.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import styles from './detail.module.css'
import { PluginPlaces } from './PluginPlaces.tsx'
import { usePluginUpkeep } from './usePluginUpkeep.tsx'

/**
 * Switching, reviewing and removing are left to whoever holds the list. The page itself only reads
 * the detail and runs the upkeep.
 */
interface PluginDetailPageProps {
  api: HostApi
  /** As the list has it. With another one the plugin is read anew. */
  plugin: PluginRecord
  onReload(): void
  onBack(): void
  onReview(): void
  onSwitch(enabled: boolean): void
  onRemove(): void
}

/**
 * Joins two sources: the record that the list passes in, and the fuller detail that useDetail
 * reads by name. The frame and its footer need only the record, so they stand while the detail is
 * still loading or has failed. Told is drawn once there is a detail.
 */
export function PluginDetailPage(props: PluginDetailPageProps): ReactNode {
  useLocale()
  const { api, plugin, onReload, onBack, onReview, onRemove } = props
  const { detail, read } = useDetail(api, plugin)
  const name = pluginDisplayName(plugin)
  const upkeep = usePluginUpkeep({
    ...{ api, plugin, onReview },
    // The list and the detail are held in different places, so both are read again. Reading here
    // also covers an upkeep that leaves the list's record as it was, which the effect in useDetail
    // would not notice. If the record does change, that effect reads once more and the later
    // reading counts.
    onDone() {
      onReload()
      void read()
    },
  })
  // Names the step under way, or null. The button of that step shows it as loading, and both
  // update and revoke are disabled until it is over, so neither can start during the other.
  const { busy } = upkeep
  return (
    <DetailSheet
      label={name}
      back={translate('plugins.all')}
      onClose={onBack}
      footer={
        <>
          <Button loading={busy === 'update'} disabled={busy !== null} onClick={upkeep.update}>
            {translate('plugins.update')}
          </Button>
          {plugin.trust_status === 'trusted' && (
            <Button
              variant="ghost"
              loading={busy === 'revoke'}
              disabled={busy !== null}
              onClick={() => void upkeep.stopTrusting()}
            >
              {translate('plugins.stop_trusting')}
            </Button>
          )}
          <Button variant="ghost" className={styles.remove} onClick={onRemove}>
            {translate('plugins.remove')}
          </Button>
        </>
      }
    >
      {detail === 'loading' && (
        <div role="status" aria-busy aria-label={translate('composer.menu_loading')}>
          <Skeleton shape="text" lines={4} delay={150} />
        </div>
      )}
      {detail === 'failed' && (
        <Notice
          tone="error"
          announce={false}
          title={translate('plugins.blocked')}
          action={{ label: translate('action.try_again'), onPress: () => void read() }}
        />
      )}
      {typeof detail !== 'string' && (
        <Told {...{ detail, plugin, busy }} onSwitch={props.onSwitch} onReview={onReview} />
      )}
      {upkeep.approval}
    </DetailSheet>
  )
}

/** The last one stays while it is read anew. */
function useDetail(api: HostApi, plugin: PluginRecord) {
  // Holds one of the two words only until a first detail has come. After that a reading can
  // replace the detail but not bring a word back.
  const [detail, setDetail] = useState<PluginDetail | 'loading' | 'failed'>('loading')
  // Passed without calling it, so React calls it once as the initializer and the same begin is
  // kept for every later drawing. It has to stay the same, because read and the effect both depend
  // on it.
  const [begin] = useState(latest)
  const { name } = plugin
  // Asking begin first marks this reading as the newest. When two overlap, the answer of the
  // earlier one is dropped even if it comes last.
  const read = useCallback(async () => {
    const isLatest = begin()
    const next = await readPluginDetail(api, name)
    // No answer turns 'loading' into 'failed' and leaves 'failed' as it is, but a detail already
    // held stays on the page. So a failed update of the view does not take away what the person is
    // reading.
    if (isLatest()) setDetail((held) => next ?? (typeof held === 'string' ? 'failed' : held))
  }, [api, name, begin])
  // Compared as text, so a reloaded list with a new object but equal contents causes no reading. A
  // changed field does: when enabled goes from true to false, the text differs and the effect runs
  // again.
  const version = JSON.stringify(plugin)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list has heard of a change
  useEffect(() => {
    void read()
    // Begins a turn that reads nothing, which makes any reading under way out of date. Its answer
    // is then dropped, also after the page is gone.
    return () => void begin()
  }, [read, begin, version])
  // The reading is handed out too, for trying again after a failure and for the end of an upkeep.
  return { detail, read }
}

/**
 * Takes the detail without its two words: the page has ruled them out before it draws this.
 */
interface ToldProps extends Pick<PluginDetailPageProps, 'plugin' | 'onSwitch' | 'onReview'> {
  detail: PluginDetail
  busy: string | null
}

/**
 * Nearly everything here is told from the detail. Whether the plugin is on comes from the list's
 * record, so the switch follows the list without waiting for a new detail.
 */
function Told({ detail, plugin, busy, onSwitch, onReview }: ToldProps) {
  const { version, author, platforms, review, diagnostics, content_hash } = detail
  const name = pluginDisplayName(detail)
  // Null stands for reviewed and gives the ready line with no button. Any other state gives its
  // own word, and a button unless the plugin is unsupported: 'needs_review' asks for a review, the
  // rest for another one.
  const state = pluginReviewState(detail)
  // May be empty, and then the block below is drawn only if there are diagnostics. With neither,
  // it is left out altogether.
  const parts = unsupportedParts(detail)
  // Without a preview its section is left out, while the chip above is given the detail either
  // way.
  const bmh = pluginBmhPreview(detail)
  return (
    <>
      <DetailHead
        name={name}
        description={pluginLine(detail)}
        facts={[version && versionLabel(version), author, platformLabels(platforms).join(' · ')]}
        power={<PowerSwitch name={name} on={plugin.enabled} busy={busy !== null} onChange={onSwitch} />}
      />
      <div className={styles.callout}>
        {state === null && <StatusLine state="ready" word={translate('plugins.reviewed')} />}
        {state !== null && <PluginReviewStateWord plugin={detail} />}
        <BmhChip plugin={detail} />
        {state !== null && !pluginUnsupported(detail) && (
          <Button onClick={onReview}>
            {translate(state === 'needs_review' ? 'plugins.review_button' : 'plugins.review_again_button')}
          </Button>
        )}
      </div>
      {(parts || diagnostics.length > 0) && (
        <div className={styles.told}>
          {parts && <p>{parts}</p>}
          {diagnostics.map(({ level, code, message }) => (
            <p key={`${code} ${message}`} data-level={level}>
              {message}
            </p>
          ))}
        </div>
      )}
      <PluginPlaces plugin={plugin} />
      <DetailBlock title={translate('plugins.what_it_adds')}>
        <PluginAdditionsList detail={detail} />
        {plugin.enabled && <p className={styles.remark}>{translate('plugins.off_hides')}</p>}
      </DetailBlock>
      <PluginCanSection review={review} />
      {bmh && <BmhPreviewView preview={bmh} showHash={false} />}
      <ContentHashPin hash={content_hash} state={state} />
      <PluginFacts detail={detail} />
    </>
  )
}
