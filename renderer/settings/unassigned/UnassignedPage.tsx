/** Conversations that belong to no project. */
import type { ReactNode } from 'react'
import { closeSettings } from '#renderer/foundation/routes/navigation.ts'
import { useApp } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { formatClockTime, formatRelativeTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { FolderIcon } from '#renderer/kit/icons/icons.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { useSettingsProjects } from '#renderer/settings/window/projects.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { useListClock } from '#renderer/sidebar/list/useListClock.ts'
import { listUnassignedSessions } from './listUnassigned.ts'
import styles from './unassigned.module.css'

/**
 * Joins two sources, the app's own conversations and the summaries read through the api, and
 * leaves the choice and the order to `listUnassignedSessions`. With nothing to list, the section
 * stays and says so; it disappears only if its row isn't visible.
 */
export function UnassignedPage(): ReactNode {
  // The result isn't needed, but the call is: `translate` and the format functions take no
  // language, so this hook is what ties the component to it.
  useLocale()
  const { api, host, ready, visible } = useSettingsWindow()
  const conversations = useApp(({ conversations }) => conversations)
  const homeId = useApp(({ homeId }) => homeId)
  const open = useApp(({ open }) => open)
  // The ids are joined into one string because equal strings compare as equal from one render to
  // the next, while a freshly mapped array never does.
  const { rows: summaries } = useThreadSummaries(api, ready, conversations.map(({ id }) => id).join())
  const projects = useSettingsProjects()
  // The clock can lag behind a conversation that has just changed, so the later of the two times
  // is used below: with `now` at 1000 and `at` at 1200, the age is measured from 1200 and comes
  // out as zero, not as a time in the future.
  const now = useListClock()
  // Has to stay below all the hooks, since React needs the same hooks in the same order on every
  // render.
  if (!visible('unassigned_sessions')) return null

  // Null instead of undefined, because the list compares folders with it strictly: a conversation
  // without a folder has null there.
  const scratchFolder = host.scratchFolder ?? null
  const sessions = listUnassignedSessions({ conversations, summaries, projects, homeId, scratchFolder })
  return (
    <SettingsSection>
      <div data-setting="unassigned_sessions">
        {sessions.length === 0 && <p className={styles.nothing}>{translate('settings.unassigned.empty')}</p>}
        <ul>
          {sessions.map(({ id, title, folder, at }) => (
            <li key={id} className={styles.row}>
              <span className="cut" dir="auto">
                {title}
              </span>
              <small>
                <FolderIcon size={14} />
                <bdi className="cut">{folder || translate('workspace.no_folder')}</bdi>
              </small>
              {at > 0 ? (
                <time dateTime={new Date(at).toISOString()} title={formatClockTime(at)}>
                  {formatRelativeTime(at, Math.max(now, at))}
                </time>
              ) : (
                <span />
              )}
              <Button
                variant="ghost"
                data-size="compact"
                aria-label={translate('common.pair', { a: translate('artifacts.open'), b: title })}
                onClick={() => {
                  closeSettings()
                  open(id)
                }}
              >
                {translate('artifacts.open')}
              </Button>
            </li>
          ))}
        </ul>
      </div>
    </SettingsSection>
  )
}
