/** The browser beside conversations: for the person, and how far the agent may go in it. */
import { type ReactNode, useState } from 'react'
import type { BrowserPrefs } from '#core/records/browser.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { SchemaToggleRow, SettingsEngineGate } from '#renderer/settings/schemaRows/SchemaRows.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { RowsSection } from '#renderer/settings/window/RowsSection.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SelectSettingRow, SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { ActuationRulesRow } from './ActuationRulesRow.tsx'
import styles from './browser.module.css'
import { BrowsingDataRow } from './BrowsingDataRow.tsx'
import { ChromeTargetRow } from './ChromeTargetRow.tsx'
import { useBrowserPrefs } from './useBrowserPrefs.ts'

export function BrowserPage(): ReactNode {
  useLocale()
  // The agent's section doesn't wait for the built-in browser's preferences. Its rules row copes
  // with missing ones by asking the host when Edit is pressed.
  return (
    <>
      <BuiltInBrowserSection />
      <RowsSection
        title="settings.section.browser_agent"
        rows={{
          use_browser: (
            <SettingsEngineGate>
              <SchemaToggleRow id="use_browser" />
            </SettingsEngineGate>
          ),
          browser_actuation_rules: <ActuationRulesRow />,
          chrome_target: <ChromeTargetRow />,
        }}
      />
    </>
  )
}

/**
 * The same ids as the keys of the rows below. They decide whether the section shows at all and how
 * many placeholders stand in while it loads, so a new row belongs in both places.
 */
const ownRows = ['open_links_in', 'download_location', 'browsing_data']

function BuiltInBrowserSection() {
  const { visible } = useSettingsWindow()
  // What remains in kept, host and setPrefs among it, is handed to the rows. They all write to
  // this one state, so an answer to one row also refreshes the others.
  const { prefs, isUnreadable, ...kept } = useBrowserPrefs()
  const shown = ownRows.filter(visible)
  // With no row visible the whole section goes, so no title stands over nothing.
  if (isUnreadable || shown.length === 0) return null
  // Still waiting for the first answer. From here on prefs is known, and the rows can take it
  // without a null check.
  if (!prefs) {
    return (
      <SettingsSection title={translate('settings.section.built_in_browser')}>
        <div role="status" aria-busy aria-label={translate('settings.loading')}>
          {shown.map((id) => (
            <Skeleton key={id} height={44} delay={0} />
          ))}
        </div>
      </SettingsSection>
    )
  }
  return (
    <RowsSection
      title="settings.section.built_in_browser"
      rows={{
        open_links_in: <OpenLinksRow {...kept} prefs={prefs} />,
        download_location: <DownloadRow {...kept} prefs={prefs} />,
        browsing_data: <BrowsingDataRow host={kept.host} />,
      }}
    />
  )
}

/**
 * Taken from the hook's own return type so that it follows changes there, but with prefs narrowed
 * to a loaded record.
 */
type RowProps = Pick<ReturnType<typeof useBrowserPrefs>, 'host' | 'setPrefs'> & { prefs: BrowserPrefs }

function OpenLinksRow({ host, prefs, setPrefs }: RowProps) {
  const toasts = useToastManager()
  /** Shows at once, and goes back when it couldn't be saved. */
  async function choose(openLinksIn: BrowserPrefs['openLinksIn']) {
    // The select is drawn from prefs, so the choice has to go in there to show before the host
    // answers.
    setPrefs({ ...prefs, openLinksIn })
    try {
      // The host gets the one field that changed, and its full answer replaces the guess made
      // above.
      setPrefs(await host.set({ openLinksIn }))
    } catch {
      // This is still the record from the render in which the person chose. Going from external to
      // builtin and failing therefore shows external again.
      setPrefs(prefs)
      toasts.add({ title: translate('settings.not_saved') })
    }
  }
  return (
    <SelectSettingRow
      id="open_links_in"
      label={translate('settings.row.open_links_in')}
      line={translate('settings.row.open_links_in.line')}
      value={prefs.openLinksIn}
      onValueChange={(chosen) => void choose(chosen)}
      options={[
        { value: 'external', label: translate('settings.browser.links_external') },
        { value: 'builtin', label: translate('settings.browser.links_builtin') },
      ]}
    />
  )
}

function DownloadRow({ host, prefs, setPrefs }: RowProps) {
  const toasts = useToastManager()
  const [isChoosing, setChoosing] = useState(false)
  async function choose() {
    setChoosing(true)
    try {
      // The folder is known only once the host answers, so unlike the links row nothing is shown
      // ahead and a failure has nothing to take back.
      setPrefs(await host.chooseDownloadDir())
    } catch {
      toasts.add({ title: translate('settings.not_saved') })
    }
    // Reached after success and failure alike, because the catch doesn't throw again. Otherwise
    // the button would go on loading.
    setChoosing(false)
  }
  // Without a chosen folder the row says that the default is used instead of showing an empty
  // path.
  return (
    <SettingRow
      id="download_location"
      label={translate('settings.row.download_location')}
      line={translate('settings.row.download_location.line')}
      extra={
        prefs.downloadDir ? (
          <code className={styles.folder}>{prefs.downloadDir}</code>
        ) : (
          <p className={styles.summary}>{translate('settings.browser.download_default')}</p>
        )
      }
      control={
        <Button loading={isChoosing} onClick={() => void choose()}>
          {translate('settings.browser.change_location')}
        </Button>
      }
    />
  )
}
