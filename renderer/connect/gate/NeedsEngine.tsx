/** Stands in front of what needs the window's Engine: tells why that isn't there, and offers what can help. */
import { type ReactNode, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import { HOST_CAN } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { InfoIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { LateConnectionDetails } from '#renderer/shell/feedback/late.ts'
import styles from './gate.module.css'

interface NeedsEngineProps {
  host: HostState
  api: HostApi
  /** The Engine answers. */
  ready: boolean
  /** What the content is about has been read. */
  settled?: boolean
  /** Said where the window has no folder. */
  folderNotice: string
  /** Said where pages can't open one. */
  elsewhereNotice: string
  /** Above whatever stands in for the content. */
  heading?: ReactNode
  children: ReactNode
}

/**
 * `ready` is looked at before `settled`: without the Engine the closed gate shows, whatever has
 * been read. The heading appears only with that gate, not above the loading bars or the content.
 * The children are unmounted whenever `ready` turns false, so state they hold themselves doesn't
 * outlast a reconnect.
 */
export function NeedsEngine({ ready, settled = true, heading, children, ...gate }: NeedsEngineProps): ReactNode {
  useLocale()
  if (ready) return settled ? children : <Loading />
  return (
    <>
      {heading}
      <Closed {...gate} />
    </>
  )
}

const Loading = () => (
  <div role="status" aria-busy aria-label={translate('settings.loading')} className={styles.gate} data-settings-loading>
    {['100%', '100%', '72%'].map((width, at) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: they are alike
      <Skeleton key={at} width={width} height={44} delay={0} />
    ))}
  </div>
)

/** One press at a time, whichever button it was of. */
function useDeed() {
  // One value for all three, so a new press clears the last failure as it turns busy.
  const [state, setState] = useState<'idle' | 'busy' | 'failed'>('idle')
  // Gives back a click handler; the deed starts only when that is called. Both outcomes are
  // handled in the same `then`, so a rejected deed becomes 'failed' and not an unhandled
  // rejection.
  const run = (deed: () => Promise<unknown>) => () => {
    setState('busy')
    deed().then(
      () => setState('idle'),
      () => setState('failed'),
    )
  }
  return { run, isBusy: state === 'busy', hasFailed: state === 'failed' }
}

/**
 * The order of the cases matters. An unavailable Engine comes first, with or without a folder, as
 * it has a message and a way to act. Next, an open folder means waiting. Only what is left has no
 * folder and is told so.
 */
function Closed({
  host,
  api,
  folderNotice,
  elsewhereNotice,
}: Pick<NeedsEngineProps, 'host' | 'api' | 'folderNotice' | 'elsewhereNotice'>) {
  const { run, isBusy, hasFailed } = useDeed()
  const { engine, workspace, scratchFolder } = host

  if (engine.state === 'unavailable') {
    // Another folder is offered only if the Engine's state points to the folder and pages here can
    // open one. With `folder` true but HOST_CAN.folders false, the button reloads instead and says
    // to try again.
    const isFolder = engine.folder === true && HOST_CAN.folders
    return (
      <div role="status" className={styles.gate} data-engine-unavailable="">
        <div className={styles.line}>
          <WarningIcon className={styles.warning} />
          <p dir="auto">{engine.message || translate('empty.engine_down')}</p>
          <Button loading={isBusy} onClick={run(() => (isFolder ? api.chooseFolder() : api.reload()))}>
            {translate(isFolder ? 'action.choose_another_folder' : 'action.try_again')}
          </Button>
        </div>
        {hasFailed && (
          <p role="alert" className={styles.problem}>
            {translate('actions.not_done')}
          </p>
        )}
        <LateConnectionDetails state={host} api={api} />
      </div>
    )
  }

  if (workspace) {
    // Any state other than 'starting' reads as reconnecting here, since 'unavailable' has returned
    // above.
    const word = translate(engine.state === 'starting' ? 'state.starting' : 'state.reconnecting')
    return (
      <div role="status" className={styles.gate} data-settings-reconnecting="">
        <StatusLine state="running" word={word} />
      </div>
    )
  }

  const notice = (
    <div role="status" className={styles.words}>
      <InfoIcon />
      <p>{HOST_CAN.folders ? folderNotice : elsewhereNotice}</p>
    </div>
  )
  // Where pages can't open folders, the notice stands alone: both buttons below would need to open
  // one.
  if (!HOST_CAN.folders) return <div className={styles.gate}>{notice}</div>

  // With a scratch folder there are two buttons, and starting without a folder is the primary one
  // while choosing turns to 'ghost'. Without it, choosing is the only button and the primary one.
  // Both share one busy state, so a press on either shows both as loading.
  return (
    <div className={styles.gate}>
      <div className={styles.line}>
        {notice}
        {scratchFolder && (
          <Button
            variant="primary"
            loading={isBusy}
            data-settings-start-without-folder=""
            onClick={run(() => api.openFolder(scratchFolder))}
          >
            {translate('empty.start_without_folder')}
          </Button>
        )}
        <Button
          variant={scratchFolder ? 'ghost' : 'primary'}
          loading={isBusy}
          data-settings-choose-folder=""
          onClick={run(() => api.chooseFolder())}
        >
          {translate('action.choose_folder')}
        </Button>
      </div>
    </div>
  )
}
