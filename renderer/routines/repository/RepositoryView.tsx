/** A repository that the Vuzez looks after: what it works on there, and beside it what it may do, for whom and for how much. */
import { type ReactNode, useEffect, useId } from 'react'
import {
  reloadMaintainerRepositories,
  reloadMaintainerTickets,
  updateMaintainerRepository,
} from '#renderer/foundation/maintainer/client.ts'
import type { MaintainerRepository } from '#renderer/foundation/maintainer/records.ts'
import { maintainedById, useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { whenText } from '#renderer/foundation/schedule/schedules.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { ArrowLeftIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import page from '#renderer/routines/page/routines.module.css'
import { Sheet } from '#renderer/routines/page/Sheet.tsx'
import { useVuzezName } from '#renderer/routines/useDestinations.ts'
import { openRoutines } from '#renderer/shell/stores/routines.ts'
import { useListClock } from '#renderer/sidebar/list/useListClock.ts'
import { Activities, AllowedPeople, type ChangeRepository, Spending } from './Rules.tsx'
import styles from './repository.module.css'
import { Tickets } from './Tickets.tsx'

/**
 * Keeps no copy of the repository: it reads the record from the maintainer store by id, and the
 * parts below send their changes through `change`. What they show follows once the store has the
 * new record.
 */
export function RepositoryView({ id }: { id: string }): ReactNode {
  useLocale()
  // "Tomorrow" becomes today.
  useListClock()
  const api = useHost(({ api }) => api)
  const name = useVuzezName()
  const toasts = useToastManager()
  const repository = useMaintainer((state) => maintainedById(state, id))
  const isKnown = useMaintainer(({ available }) => available !== null)
  // False as well while the record isn't there, so no tickets are asked for before the repository
  // is known to be enabled.
  const isEnabled = repository?.enabled ?? false
  // It may have been changed in another window, or elsewhere.
  useEffect(() => {
    if (isKnown) void reloadMaintainerRepositories(api)
  }, [api, isKnown])
  // Runs again when `enabled` turns true: switching the repository on in Mode is what fetches its
  // tickets, without a call from there. Switching it off fetches nothing.
  useEffect(() => {
    if (isEnabled) void reloadMaintainerTickets(api, id)
  }, [api, id, isEnabled])

  // The one way to change the repository from this page. A problem comes back as a text, not as an
  // exception, and is shown as a toast; the caller gets true if the change went through and false
  // if not, so that it can tell whether to keep what was entered.
  const change: ChangeRepository = async (changeOf) => {
    const problem = await updateMaintainerRepository(api, id, changeOf)
    if (problem !== null) toasts.add({ title: problem })
    return problem === null
  }

  const head = (
    <Button
      variant="ghost"
      className={styles.back}
      icon={<ArrowLeftIcon />}
      data-repository-back=""
      onClick={() => openRoutines('routines')}
    >
      {translate('routines.title')}
    </Button>
  )
  // RoutinesView looks for `data-repository-title` to move the focus here when the page opens, and
  // without the `tabIndex` a heading can't take it. Both returns below use this, so there is a
  // heading to focus even when the repository isn't found.
  const title = (text: string, line: string) => (
    <div className={styles.title}>
      <h1 tabIndex={-1} data-repository-title="">
        {text}
      </h1>
      <p>{line}</p>
    </div>
  )
  // Also met before the records have arrived, and when the id is no longer among them: the text is
  // the same for all of these, and the way back stays.
  if (!repository) {
    return <Sheet head={head}>{title(translate('maintainer.suggest.title'), translate('common.load_failed'))}</Sheet>
  }
  // The two halves depend on different things: the tickets on `enabled`, the rules on the
  // installed app. A repository that is off but has the app shows its rules alone, so they can be
  // set before it is switched on.
  return (
    <Sheet head={head}>
      {title(repository.repo, translate('maintainer.subtitle', { name }))}
      <Mode repository={repository} change={change} />
      <div className={joinClasses(styles.apart, !isEnabled && styles.alone)}>
        {isEnabled && <Tickets repository={repository} />}
        {repository.app.installed && (
          <div className={styles.rules}>
            <Spending repository={repository} />
            <AllowedPeople allowed={repository.allowed} change={change} />
            <Activities levels={repository.levels} change={change} />
          </div>
        )}
      </div>
    </Sheet>
  )
}

/**
 * The missing app is named first, even if the repository is enabled: without it neither of the
 * later lines would be true.
 */
function modeLine({ app, enabled, observeUntil }: MaintainerRepository, name: string): string {
  if (!app.installed) return translate('maintainer.not_installed')
  if (!enabled) return translate('maintainer.mode_line', { name })
  // A date that can't be read parses to NaN, which is greater than nothing, so the line then says
  // that it acts. The clock is read while rendering; the line changes over when RepositoryView is
  // drawn again.
  const isWatching = Date.parse(observeUntil ?? '') > Date.now()
  return isWatching
    ? translate('maintainer.watching', { when: whenText(observeUntil) })
    : translate('maintainer.acting')
}

/**
 * The switch shows the record's `enabled` and has no state of its own. It is locked only when the
 * app is missing and the repository is off: one that is still enabled after the app has gone can
 * be turned off, but not on again until the app is back.
 */
function Mode({ repository, change }: { repository: MaintainerRepository; change: ChangeRepository }) {
  const name = useVuzezName()
  const [nameId, lineId] = [useId(), useId()]
  const { app, enabled } = repository
  return (
    <div>
      <div className={`card ${styles.mode}`} data-maintainer-mode="">
        <div>
          <b id={nameId}>{translate('maintainer.mode')}</b>
          <p id={lineId}>{modeLine(repository, name)}</p>
          <p data-identity="">
            {translate('maintainer.posts_as')} <code>{app.login}</code>
          </p>
        </div>
        <Switch
          aria-labelledby={nameId}
          aria-describedby={lineId}
          checked={enabled}
          disabled={!app.installed && !enabled}
          onCheckedChange={(enabled) => void change(() => ({ enabled }))}
          data-maintainer-toggle=""
        />
      </div>
      {!app.installed && <p className={page.remark}>{translate('maintainer.not_installed_line')}</p>}
    </div>
  )
}
