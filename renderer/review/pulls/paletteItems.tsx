import { useMemo } from 'react'
import { isPlaceAvailable } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { PullRequestIcon } from '#renderer/kit/icons/icons.ts'
import type { ThingItem } from '#renderer/shell/palette/items.ts'
import { openPlace } from '#renderer/shell/stores/place.ts'
import { usePullRequests } from './state.ts'
import type { PullRequestRepository } from './types.ts'

/** Choosing one leads to the page of pull requests, or to the code host where that page can't open it either. */
export const pullItems = (repositories: readonly PullRequestRepository[]): ThingItem[] =>
  repositories.flatMap(({ id, name, root, local, pullRequests }) =>
    pullRequests.map(({ number, title, head, base, author, url, crossRepository }) => {
      const words = [head, base, author, name ?? root].filter((word) => word !== null)
      const isElsewhere = !local || crossRepository === true
      return {
        ...{ kind: 'thing', value: `pr:${id}:${number}`, label: `#${number} ${title}` },
        detail: [name ?? root, head, author].filter(Boolean).join(' · '),
        badge: translate('pulls.title'),
        terms: [
          'pr',
          'pull',
          `#${number}`,
          `${number}`,
          ...words
            .join(' ')
            .toLowerCase()
            .split(/[/\s_.-]+/),
        ],
        mark: <PullRequestIcon />,
        marks: { 'data-palette-pull': `${number}` },
        run({ api }) {
          if (isElsewhere && /^https?:/i.test(url ?? '')) void api.openExternal(url!).catch(() => {})
          else openPlace({ kind: 'pulls' })
        },
      }
    }),
  )

const none: readonly ThingItem[] = []

export function usePullItems(): readonly ThingItem[] {
  const locale = useLocale()
  const repositories = usePullRequests(({ repositories }) => repositories)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language has other words
  const items = useMemo(() => pullItems(repositories), [repositories, locale])
  // Without code in the window there is no page for them to lead to.
  return isPlaceAvailable('pulls') ? items : none
}
