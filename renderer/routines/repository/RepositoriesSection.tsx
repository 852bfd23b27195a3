/** The repositories that the Vuzez looks after, at the end of the list. */
import { type ReactNode, useEffect } from 'react'
import { reloadMaintainerRepositories } from '#renderer/foundation/maintainer/client.ts'
import { ticketsIn, useMaintainer } from '#renderer/foundation/maintainer/state.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { formatDollars } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { RoutineListRow, RowContext } from '#renderer/routines/page/Row.tsx'
import { Section } from '#renderer/routines/page/Section.tsx'
import styles from '#renderer/routines/page/routines.module.css'
import { useCommandContext } from '#renderer/shell/actions/commandContext.ts'
import { openRoutines } from '#renderer/shell/stores/routines.ts'
import { repositoryStateMark } from './words.ts'

export function RepositoriesSection(): ReactNode {
  const api = useHost(({ api }) => api)
  const context = useCommandContext()
  // Takes the whole state, since ticketsIn needs it below to look up the tickets of each
  // repository.
  const maintained = useMaintainer((state) => state)
  const { available, repositories } = maintained
  // `available` has three values. Null means the section is not drawn and nothing is fetched;
  // false shows the failure text; true with an empty list says that there are none. With false,
  // repositories that are already held are still listed under the failure text.
  const isOffered = available !== null
  // They may have been changed in another window, or elsewhere.
  useEffect(() => {
    // Hangs on the boolean and not on `available` itself, so a change between true and false
    // doesn't set off another reload.
    if (isOffered) void reloadMaintainerRepositories(api)
  }, [api, isOffered])
  // Has to stay below the hooks, which must run in the same order at every render.
  if (!isOffered) return null

  return (
    <Section name="repositories" title={translate('maintainer.repositories')}>
      {!available && <p className={styles.said}>{translate('common.load_failed')}</p>}
      {available && repositories.length === 0 && <p className={styles.said}>{translate('maintainer.none')}</p>}
      {/* They are the platform's, whatever the Engine does. */}
      <RowContext value={context}>
        <ul>
          {repositories.map((repository) => {
            const { id, repo, enabled, spentTodayUsd, limit } = repository
            // One ticket that waits for a person is enough to count for the whole repository.
            const needsYou = ticketsIn(maintained, id).some(({ state }) => state === 'needs_you')
            const { mark, text } = repositoryStateMark(repository, needsYou)
            // Both amounts are worked out for each row, but shown only if the repository is
            // enabled; otherwise the line is the `posts_as` text.
            const spent = { spent: formatDollars(spentTodayUsd), limit: formatDollars(limit.perDayUsd) }
            return (
              <RoutineListRow
                key={id}
                mark={mark}
                name={repo}
                line={enabled ? translate('maintainer.spent_today', spent) : translate('maintainer.posts_as')}
                state={text}
                target={{ kind: 'repository', id, name: repo }}
                onOpen={() => openRoutines('repository', id)}
                data={{ 'data-repository': id }}
              />
            )
          })}
        </ul>
      </RowContext>
    </Section>
  )
}
