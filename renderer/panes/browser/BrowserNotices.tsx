/** What the person should know of the page in front, above it. */
import { type ReactNode, useState } from 'react'
import type { BrowserState } from '#core/records/browser.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Notice, type NoticeTone } from '#renderer/kit/layout/pieces/Notice.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import styles from './browser.module.css'
import type { SideBrowserState } from './sideBrowser.ts'
import { activeBrowserTab } from './tabs.ts'

/** A page that can't be reached says so itself, in the stage. */
const problemWords = {
  invalid: 'browser.problem_invalid',
  blocked: 'browser.problem_blocked',
  download: 'browser.problem_download',
  unreachable: null,
} as const satisfies Record<NonNullable<BrowserState['problem']>, TextKey | null>

/**
 * Keys are plain strings because the host names the permission; one that isn't listed here is
 * possible.
 */
const wants: Readonly<Record<string, TextKey>> = {
  camera: 'browser.permission.camera',
  clipboard: 'browser.permission.clipboard',
  location: 'browser.permission.location',
  microphone: 'browser.permission.microphone',
  notifications: 'browser.permission.notifications',
  printer: 'browser.permission.printer',
  screen: 'browser.permission.screen',
}

/**
 * Shows up to three notices: a problem first, then a denied permission, then a download. The
 * problem can't be dismissed and goes when the state no longer has it. The other two are collected
 * with a key each and filtered by the keys already dismissed.
 */
export function BrowserNotices({ state }: { state: SideBrowserState }): ReactNode {
  const { page, refusal } = state
  // Lives as long as this component does; after a remount, a notice that still applies shows
  // again.
  const [dismissed, setDismissed] = useState<readonly string[]>([])
  const isEmpty = activeBrowserTab(state.tabs).url === null
  // A refusal counts only while the tab is empty; with an address in the tab, the page's own
  // problem decides. `blocked` leads to `browser.problem_blocked`, while `unreachable` leads to
  // null and draws nothing here.
  const problem = (isEmpty ? refusal : null) ?? page?.problem ?? null
  const words = problem && problemWords[problem]
  const denied = page?.permissionDenied
  const download = page?.download
  const notices: { key: string; node(dismiss: () => void): ReactNode }[] = []
  if (denied) {
    const word = wants[denied.permission]
    // An unlisted permission is shown by its raw name.
    const permission = word ? translate(word) : denied.permission
    // The address is part of the key: once dismissed, the same denial stays away, but the same
    // permission denied at another address is told anew.
    notices.push({
      key: `permission ${denied.permission} ${denied.url}`,
      node: (dismiss) => (
        <Notice tone="warning" className={styles.notice} onDismiss={dismiss}>
          {translate('browser.permission_denied', { permission })}
        </Notice>
      ),
    })
  }
  if (download) {
    // With the state in the key, each new state of a download is a new notice, so dismissing one
    // outcome doesn't hide another.
    notices.push({
      key: `download ${download.id} ${download.state}`,
      node: (dismiss) => <DownloadNotice download={download} onDismiss={dismiss} />,
    })
  }
  return (
    <>
      {words && (
        <Notice key={words} tone="warning" className={styles.notice}>
          {translate(words)}
        </Notice>
      )}
      {notices
        .filter(({ key }) => !dismissed.includes(key))
        .map(({ key, node }) => (
          <div key={key}>{node(() => setDismissed([...dismissed, key]))}</div>
        ))}
    </>
  )
}

type Download = NonNullable<BrowserState['download']>

const downloadTones: Readonly<Record<Download['state'], NoticeTone>> = {
  progress: 'info',
  done: 'success',
  failed: 'error',
  refused: 'warning',
}

function DownloadNotice({ download, onDismiss }: { download: Download; onDismiss(): void }) {
  const { id, name, state, percent } = download
  // Not every host has this, and without it there is no button to show the file.
  const reveal = useHost(({ api }) => api.browserPrefs?.revealDownload)
  // A running download can't be dismissed, and its notice isn't announced.
  const isUnderWay = state === 'progress'
  // A running download of unknown size has a null percentage and gets words without a number. At
  // 40 it uses `browser.download.progress` with 40; in other states a null becomes 0.
  const words =
    isUnderWay && percent === null
      ? translate('browser.download.progress_indeterminate', { name })
      : translate(`browser.download.${state}`, { name, percent: percent ?? 0 })
  const canReveal = state === 'done' && reveal
  return (
    <Notice
      tone={downloadTones[state]}
      className={styles.notice}
      // Each per cent would be read aloud.
      announce={!isUnderWay}
      onDismiss={isUnderWay ? undefined : onDismiss}
      action={
        canReveal
          ? { label: translate('browser.download.show_in_folder'), onPress: () => void reveal(id).catch(() => {}) }
          : undefined
      }
    >
      {words}
    </Notice>
  )
}
