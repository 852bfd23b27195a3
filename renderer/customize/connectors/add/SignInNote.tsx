/*
 * Puts a flow into words: at work, failed with its problem, or waiting for the person, with a way
 * to open the sign-in page again.
 */
import type { ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { SignInFlow } from './signInFlows.ts'
import styles from './add.module.css'

/** How the connecting of a connector stands, as long as it isn't done. */
export function SignInNote({ api, flow }: { api: Pick<HostApi, 'openExternal'>; flow: SignInFlow }): ReactNode {
  const { state, url, problem } = flow
  if (state === 'working') return <StatusLine state="running" word={translate('state.running')} />
  if (state === 'failed') {
    return (
      <p role="alert" className={styles.problem}>
        {problem}
      </p>
    )
  }
  // Waiting is the one state left. Without an address there is no button, and a page that fails to
  // open changes nothing in the flow.
  return (
    <p role="status">
      {translate('connectors.browse.waiting')}{' '}
      {url && (
        <button type="button" className={styles.link} onClick={() => void api.openExternal(url).catch(() => {})}>
          {translate('connectors.browse.open_again')}
        </button>
      )}
    </p>
  )
}
